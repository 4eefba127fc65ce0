/** Offers the address to the user as a download. */
export function downloadUrl(address: string, name: string): void {
  const link = document.createElement('a');
  // An empty name would leave the choice to the browser, hence the default.
  link.download = name || 'image.png';
  link.href = address;
  link.target = '_blank';
  link.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, view: window }));
}

/**
 * The object URL exists just for the click and is released afterwards, as it would otherwise keep
 * the blob in memory.
 */
export function saveBlobAs(name: string, content: Blob): void {
  const address = URL.createObjectURL(content);
  downloadUrl(address, name);
  URL.revokeObjectURL(address);
}
