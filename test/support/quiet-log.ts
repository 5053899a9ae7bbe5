// The app's log goes straight to the terminal, where it would drown the results of unit tests.
process.stdout.write = () => true;
process.stderr.write = () => true;
