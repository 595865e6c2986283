// The same in the oldest browser that the README promises.
process.env.TEST_BROWSER = 'chromium-114';
await import('../market-console.test.ts');
