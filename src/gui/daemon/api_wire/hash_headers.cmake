# Writes a C++ literal with the hash of the headers below some folders. Clones get the same one, wherever
# they lie.
#
#   cmake -D output=FILE -D "folders=FOLDER;FOLDER" -P hash_headers.cmake
foreach(folder IN LISTS folders)
  file(GLOB_RECURSE headers RELATIVE ${folder} ${folder}/*.h)
  foreach(header IN LISTS headers)
    file(SHA256 ${folder}/${header} hash)
    string(APPEND hashes "${header} ${hash}\n")
  endforeach()
endforeach()
string(SHA256 hash "${hashes}")
file(WRITE ${output} "\"${hash}\"\n")
