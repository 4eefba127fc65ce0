/**
 * Fetches an address that a design contains. Redirections are refused, as they could lead to an address that isn't allowed.
 */
export async function fetchNamed(url: string, signal?: AbortSignal): Promise<Response> {
  const response = await fetch(url, { credentials: 'omit', redirect: 'error', signal });
  if (!response.ok) throw new Error(`${url}: ${response.status}`);
  return response;
}

const isThisPhone = (host: string) =>
  host === location.hostname || /^(localhost|127\.[\d.]+|\[::1\])$/.test(host);

/**
 * Fetches the file if an address in a design leads out of the phone. Always uses https: some machines obey plain http
 * addresses without a login, so a design from a stranger could move their laser or stop them.
 */
export async function fetchOutside(address: string): Promise<Blob | undefined> {
  // Checked first, as the data URL of a photo has tens of millions of characters.
  if (/^(data|blob):/.test(address)) return undefined;
  const url = new URL(address, document.baseURI);
  if (!/^https?:$/.test(url.protocol) || isThisPhone(url.hostname)) return undefined;
  url.protocol = 'https:';
  return (await fetchNamed(url.href)).blob();
}
