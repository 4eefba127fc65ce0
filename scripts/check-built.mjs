import { register } from 'tsx/esm/api';

// Opens the built app and fails unless it shows itself without an error and finds all of its files.
register();
const { openBuiltApp } = await import('./built-app.ts');

const errors = [];
const { page, close } = await openBuiltApp((page, url) => {
  page.on('pageerror', (error) => errors.push(error.stack ?? error.message));
  page.on('response', (reply) => {
    if (reply.url().startsWith(url) && !reply.ok()) errors.push(`${reply.status()} ${reply.url()}`);
  });
});
try {
  await page.waitForSelector('#app > *', { timeout: 20_000 });
  await page.evaluate(() => document.fonts.load('16px "ovd-icons"'));
} catch (error) {
  errors.push(error.message);
} finally {
  await close();
}
if (errors.length) {
  console.error(`The built app does not start:\n${errors.join('\n')}`);
  process.exit(1);
}
console.log('The built app starts.');
