/** The HTTP server that the phone runs for the page: it serves the app's files and takes what is to be written. */
let port = 12332;

export function getLocalServerPort(): number {
  return port;
}

/** What is no port changes nothing: without the server no file could be read. */
export function setLocalServerPort(value: number): void {
  if (value > 0) port = value;
}

export function getLocalServerBase(host = 'localhost'): string {
  return `http://${host}:${port}`;
}

/** The address under which the local server answers a file; the path stays readable but for what ends it. */
export function readFileUrl(path: string, host?: string): string {
  const filePath = path.replace(/[%#&+]/g, encodeURIComponent);
  return `${getLocalServerBase(host)}/readFile?filePath=${filePath}`;
}
