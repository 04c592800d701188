module testbed

go 1.23
