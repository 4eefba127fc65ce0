const isThisPhone = (host: string) =>
  host === location.hostname || /^(localhost|127\.[\d.]+|\[::1\])$/.test(host);

/**
 * The file, if an address in a design leads out of the phone. Some machines take orders by mere addresses, without a login:
 * a design from elsewhere could have its laser move or stop. They don't know https, and a redirection could lead to them.
 */
export async function fetchOutside(address: string): Promise<Blob | undefined> {
  // The URL of a photo has tens of millions of characters.
  if (/^(data|blob):/.test(address)) return undefined;
  const url = new URL(address, document.baseURI);
  if (!/^https?:$/.test(url.protocol) || isThisPhone(url.hostname)) return undefined;
  url.protocol = 'https:';
  const response = await fetch(url.href, { credentials: 'omit', redirect: 'error' });
  if (!response.ok) throw new Error(`${url.href}: ${response.status}`);
  return response.blob();
}
