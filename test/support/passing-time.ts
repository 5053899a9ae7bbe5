// Runs in the app: with each SIGUSR2 another minute has passed.

const now = Date.now;
let passed = 0;
Date.now = () => now() + passed;
process.on('SIGUSR2', () => void (passed += 60_000));
