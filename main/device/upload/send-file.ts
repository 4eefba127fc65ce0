export interface FileRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  file: Blob;
  timeout: number;
  signal: AbortSignal;
  /** From 0 to 1. */
  onProgress(fraction: number): void;
}

/** Sends a file, of whose progress `fetch` would tell nothing, and answers the HTTP status. */
export function sendFile({ url, method, headers, file, timeout, signal, onProgress }: FileRequest) {
  const call = new XMLHttpRequest();
  call.open(method, url);
  call.timeout = timeout;
  for (const [name, value] of Object.entries(headers)) call.setRequestHeader(name, value);
  call.upload.onprogress = ({ lengthComputable, loaded, total }) => {
    if (lengthComputable) onProgress(loaded / total);
  };
  return new Promise<number>((resolve, reject) => {
    call.onload = () => resolve(call.status);
    call.onerror = () => reject(new Error('Network Error'));
    call.ontimeout = () => reject(new Error(`timeout of ${timeout}ms exceeded`));
    call.onabort = () => reject(new Error('canceled'));
    signal.addEventListener('abort', () => call.abort());
    call.send(file);
  });
}
