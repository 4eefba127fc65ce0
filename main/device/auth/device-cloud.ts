import type { HttpClient, HttpRequest } from '@/common/http-client';

/** Access to the device cloud in the name of the signed-in user. */
export interface DeviceCloud {
  http: Pick<HttpClient, 'send'>;
  /** The user's token, empty when nobody is signed in. */
  getToken(): string;
  getHost(): string;
}

export const NO_TOKEN = 'uToken is null';
export const NO_HOST = 'baseURL is null';

/** Why the app can't ask the cloud at all; undefined if it can. */
export function findObstacle(cloud: DeviceCloud): string | undefined {
  if (!cloud.getToken()) return NO_TOKEN;
  return cloud.getHost() ? undefined : NO_HOST;
}

/** Returns the data of the reply. Throws the reply if its code isn't 0. */
export async function callDeviceCloud<T>(cloud: DeviceCloud, request: HttpRequest): Promise<T> {
  const obstacle = findObstacle(cloud);
  if (obstacle) throw new Error(obstacle);
  const uToken = cloud.getToken();
  const baseURL = cloud.getHost();
  const { data: body } = await cloud.http.send<{ code: number; data: T }>({
    ...request,
    baseURL,
    headers: { uToken },
  });
  if (body.code !== 0) throw body;
  return body.data;
}
