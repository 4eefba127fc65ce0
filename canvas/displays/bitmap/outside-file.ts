/** For an address that a design names. A redirection could lead to one that isn't allowed. */
export async function fetchNamed(url: string, signal?: AbortSignal): Promise<Response> {
  const response = await fetch(url, { credentials: 'omit', redirect: 'error', signal });
  if (!response.ok) throw new Error(`${url}: ${response.status}`);
  return response;
}

const isThisPhone = (host: string) =>
  host === location.hostname || /^(localhost|127\.[\d.]+|\[::1\])$/.test(host);

/**
 * The file, if an address in a design leads out of the phone. Some machines take orders by mere addresses, without a login:
 * a design from elsewhere could have its laser move or stop. They don't know https.
 */
export async function fetchOutside(address: string): Promise<Blob | undefined> {
  // The URL of a photo has tens of millions of characters.
  if (/^(data|blob):/.test(address)) return undefined;
  const url = new URL(address, document.baseURI);
  if (!/^https?:$/.test(url.protocol) || isThisPhone(url.hostname)) return undefined;
  url.protocol = 'https:';
  return (await fetchNamed(url.href)).blob();
}
