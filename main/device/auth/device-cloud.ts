import type { HttpClient, HttpRequest } from '@/common/http-client';

/** The way to the device cloud, in the name of the signed-in user. */
export interface DeviceCloud {
  http: Pick<HttpClient, 'send'>;
  /** The user's token, empty when nobody is signed in. */
  getToken(): string;
  getHost(): string;
}

export const NO_TOKEN = 'uToken is null';
export const NO_HOST = 'baseURL is null';

/** The data of the reply; a reply with a code other than 0 is the failure. */
export async function callDeviceCloud<T>(cloud: DeviceCloud, request: HttpRequest): Promise<T> {
  const uToken = cloud.getToken();
  const baseURL = cloud.getHost();
  if (!uToken) throw new Error(NO_TOKEN);
  if (!baseURL) throw new Error(NO_HOST);
  const { data: body } = await cloud.http.send<{ code: number; data: T }>({
    ...request,
    baseURL,
    headers: { uToken },
  });
  if (body.code !== 0) throw body;
  return body.data;
}
