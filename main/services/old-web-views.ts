/** iOS 15 and older versions of Android's web view lack it: downloads would fail there. */
AbortSignal.timeout ??= (ms) => {
  const ending = new AbortController();
  setTimeout(() => ending.abort(new DOMException('The operation timed out.', 'TimeoutError')), ms);
  return ending.signal;
};

export {};
