/** Answers the picture when it is loaded. */
export function loadImage(address: string): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const image = new Image();
    // The handlers are set before `src`, which starts the loading.
    image.onload = () => resolve(image);
    image.onerror = reject;
    image.src = address;
  });
}

export async function blobToImage(blob: Blob): Promise<HTMLImageElement> {
  const address = URL.createObjectURL(blob);
  try {
    // The `await` matters: without it the `finally` block would revoke the address before the
    // image has loaded from it.
    return await loadImage(address);
  } finally {
    URL.revokeObjectURL(address);
  }
}

export function fileOrBlobToDataURL(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    // After `readAsDataURL` the result is a string, so the cast holds here.
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}
