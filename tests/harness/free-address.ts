import { once } from 'node:events';
import { createServer } from 'node:net';

/** The process that listens on this port has reserved the whole network of the address. */
const CLAIM_PORT = 9599;

/**
 * The first address of a loopback network that no other test uses, of this run or another one, until the
 * process ends. With a network of its own, each phone and machine has the ports that the page expects.
 */
export async function freeAddress(): Promise<string> {
  const upTo = (most: number) => 1 + Math.floor(Math.random() * most);
  for (;;) {
    // The upper half mirrors the lower one: there lie the machines' USB links.
    const address = `127.${upTo(126)}.${upTo(254)}.1`;
    const claim = createServer();
    try {
      await once(claim.listen(CLAIM_PORT, address), 'listening');
      claim.unref();
      return address;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    }
  }
}
