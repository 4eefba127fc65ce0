/*
 * Starts the simulated devices and then Vite's development server in this one process. A port that
 * is in use ends it with a short sentence, any other error with the error itself.
 */
import { parseArgs } from 'node:util';
import { installPackages } from './install.mjs';
import { whenNpmEnds } from './when-npm-ends.mjs';

// npm start -- --port 5174 --phone 127.0.1.1   runs a second app beside the first.
const { values } = parseArgs({ options: { port: { type: 'string' }, phone: { type: 'string' } } });

// Has to come before tsx and vite are loaded, which is why those are imported dynamically below.
// `register` in turn must precede the import of a .ts file.
installPackages();
whenNpmEnds(() => process.exit());
const { register } = await import('tsx/esm/api');
register();
const { startStandIns } = await import('../sim/all.ts');
const { createServer } = await import('vite');

try {
  await startStandIns({ phoneAddress: values.phone });
  // With `strictPort`, Vite fails on a used port instead of moving on to the next.
  const server = await createServer({
    server: { port: Number(values.port ?? 5173), strictPort: true },
    clearScreen: false,
    logLevel: 'warn',
    plugins: values.phone ? [linkToPhone(values.phone)] : [],
  });
  await server.listen();
  console.log(`\nThe app runs. Open ${server.resolvedUrls.local[0]}\nCtrl-C ends it.\n`);
} catch (error) {
  console.error(isTaken(error) ? `${taken(error)} Is the app running already?` : error);
  process.exit(1);
}

/** The page looks for its phone on "localhost" until it is told otherwise. */
function linkToPhone(address) {
  return {
    name: 'link-to-phone',
    transformIndexHtml: () => [
      { tag: 'script', children: `localStorage.setItem('remote_device_ip', ${JSON.stringify(address)})` },
    ],
  };
}

/**
 * Node's own error carries a code, Vite's only a message such as "Port 5173 is already in use".
 */
function isTaken(error) {
  return error.code === 'EADDRINUSE' || /port \d+ is already in use/i.test(error.message);
}

function taken({ address, port, message }) {
  return port ? `Port ${port} of ${address} is in use.` : `${message}.`;
}
