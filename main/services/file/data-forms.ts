/*
 * Converts base64 text into bytes, and blobs into data URLs.
 */
import { toBase64 } from '@/common/byte-text';

/**
 * atob yields one character per byte, with codes from 0 to 255, and throws on text that isn't
 * base64.
 */
export function base64ToBinary(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}

export async function blobToDataURL(blob: Blob): Promise<string> {
  const bytes = new Uint8Array(await blob.arrayBuffer());
  // A blob without a type gets the general binary one, so the URL always names a type.
  return `data:${blob.type || 'application/octet-stream'};base64,${toBase64(bytes)}`;
}
