import { once } from 'node:events';
import type { Server } from 'node:http';
import type { Duplex } from 'node:stream';
import type { WebSocket } from 'ws';

/**
 * One way to a machine: the servers of an address at the end of one cable. While the cable is out, no new connection gets
 * in, and the open ones hear nothing, not even their end. They go on when the cable is back in time.
 */
export class Road {
  private readonly servers = new Map<number, Server>();
  private readonly opening = new Map<Server, Promise<unknown>>();
  private readonly links = new Map<WebSocket, Duplex>();
  private isOpen = false;

  constructor(private address: string) {}

  /** To be called while the cable is out. The open connections never get anything again. */
  moveTo(address: string): void {
    this.address = address;
    this.links.clear();
  }

  /** Open sockets of apps. */
  get connections(): number {
    return this.links.size;
  }

  serve(port: number, server: Server): void {
    this.servers.set(port, server);
  }

  join(link: WebSocket, socket: Duplex): void {
    this.links.set(link, socket);
    link.once('close', () => this.links.delete(link));
  }

  async plugIn(): Promise<void> {
    if (this.isOpen) return;
    this.isOpen = true;
    await Promise.all([...this.servers].map(([port, server]) => this.open(port, server)));
    if (!this.isOpen) return;
    for (const [link, socket] of this.links) {
      socket.uncork();
      link.resume();
    }
  }

  /** Waits if the server is still opening, as when the cable is put in, pulled out and put in again at once. */
  private async open(port: number, server: Server): Promise<void> {
    const opening = this.opening.get(server) ?? once(server.listen(port, this.address), 'listening');
    this.opening.set(server, opening);
    await opening;
    this.opening.delete(server);
    if (!this.isOpen) server.close();
  }

  pullOut(): void {
    if (!this.isOpen) return;
    this.isOpen = false;
    for (const server of this.servers.values()) if (!this.opening.has(server)) server.close();
    for (const [link, socket] of this.links) {
      socket.cork();
      link.pause();
    }
  }

  /** Ends all connections, as a machine does that loses its power. */
  shutDown(): void {
    this.pullOut();
    for (const link of this.links.keys()) link.terminate();
    for (const server of this.servers.values()) server.closeAllConnections();
  }
}
