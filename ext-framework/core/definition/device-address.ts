export const DEVICE_HTTP_PORT = '8080';

/** The address of a machine that runs an access point of its own. */
export const ACCESS_POINT_IP = '192.168.40.1';

export function deviceHttpBaseUrl(ip: string, port: string | number = DEVICE_HTTP_PORT): string {
  return `http://${ip}:${port}`;
}
