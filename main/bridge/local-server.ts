/** The HTTP server that the phone runs for the page. It delivers the app's files and receives files that the page writes. */
let port = 12332;

export function getLocalServerPort(): number {
  return port;
}

/** Ignores an invalid port, as without the server no file could be read. */
export function setLocalServerPort(value: number): void {
  if (value > 0) port = value;
}

export function getLocalServerBase(host = 'localhost'): string {
  return `http://${host}:${port}`;
}

/** The address of a file on the local server. Only characters that would end the path are encoded. */
export function readFileUrl(path: string, host?: string): string {
  const filePath = path.replace(/[%#&+]/g, encodeURIComponent);
  return `${getLocalServerBase(host)}/readFile?filePath=${filePath}`;
}
