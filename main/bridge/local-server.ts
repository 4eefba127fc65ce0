/** The HTTP server that the phone runs for the page: it serves the app's files and takes what is to be written. */
let port = 12332;

export function getLocalServerPort(): number {
  return port;
}

export function setLocalServerPort(value: number): void {
  port = value;
}

export function getLocalServerBase(host = 'localhost'): string {
  return `http://${host}:${port}`;
}

/** The address under which the local server answers a file; the path stays readable but for what ends it. */
export function readFileUrl(path: string, host?: string): string {
  const filePath = path.replace(/[%#&+]/g, encodeURIComponent);
  return `${getLocalServerBase(host)}/readFile?filePath=${filePath}`;
}
