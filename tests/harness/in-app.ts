export type AppSystem = 'android' | 'ios';

/** Runs in the page. Provides what the app's web view provides, with the help of the simulated phone at the address. */
export function installApp({ address, system }: { address: string; system: AppSystem }): void {
  const files = `http://${address}:12332`;
  const socket = new WebSocket(`ws://${address}:9527`);
  const early: string[] = [];
  socket.onopen = () => {
    for (const request of early) socket.send(request);
  };
  socket.onmessage = ({ data }) => globalThis.openApi?.linkNativeCallBack?.(data as never);
  const post = (request: string) => {
    if (socket.readyState === socket.OPEN) socket.send(request);
    else early.push(request);
  };

  /** In the app the native screens call the page itself. */
  const screens = new WebSocket(`ws://${address}:9527`);
  screens.onopen = () => screens.send(JSON.stringify({ type: 'executor_register' }));
  screens.onmessage = async ({ data }) => {
    const { type, requestId, url, payload } = JSON.parse(data);
    if (type !== 'rpc') return;
    const answer = (async () => globalThis.__orvelBridgeDispatch!(url, payload))();
    const outcome = await answer.then(
      (response) => ({ response }),
      (error) => ({ fatal: String(error) }),
    );
    screens.send(JSON.stringify({ type: 'rpcResult', requestId, ...outcome }));
  };

  /** As in the app, the page waits for the answer and does nothing else. */
  function translate(key: string): string {
    const request = new XMLHttpRequest();
    request.open('GET', `${files}/readFile?filePath=/AppData/language/language.json`, false);
    request.send();
    const texts = JSON.parse(request.responseText);
    return key.split('.').reduce((at, name) => at?.[name], texts) ?? texts[key] ?? '';
  }

  if (system === 'android') {
    globalThis.LinkNative = {
      postMessage: post,
      getAPPHomePath: () => '/AppData',
      getAppMainPath: () => 'app',
      getAppVersion: () => '3.0.0',
      i18n: translate,
    };
  } else {
    const handler = (take: (message: never) => void) => ({ postMessage: take as (message: unknown) => void });
    globalThis.webkit = {
      messageHandlers: {
        LinkNative: handler(({ parameters }: { parameters: string }) => post(parameters)),
        openNativeAction: handler(() => {}),
        updateToken: handler(() => {}),
      },
    };
    globalThis.prompt = (key = '') => (key.startsWith('app_') ? null : translate(key));
  }

  /** The app has only one window. On Android, this shows a page that asks for a new one; on iOS, nothing happens. */
  globalThis.open = (url) => {
    if (system === 'android' && url) location.assign(url);
    return null;
  };
  document.addEventListener('click', (event) => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[target="_blank"]:not([download])');
    if (!link || event.defaultPrevented) return;
    event.preventDefault();
    open(link.href);
  });

  const READ = /^(?:vyxfetch:\/\/vyxfile|http:\/\/app\/)\/*(?:localhost\/)?([^?#]*)/;
  const fetchOutside = globalThis.fetch;
  globalThis.fetch = async (input, init) => {
    const url = String(input);
    const [, path] = READ.exec(url) ?? [];
    if (path === undefined) {
      const target = url.replace('http://localhost:12332', files).replace('vyxfetch:/', files);
      return fetchOutside(input instanceof Request ? input : target, init);
    }
    const reply = await fetchOutside(`${files}/readFile?filePath=/${path}`);
    // On iOS, answers of the app's own scheme have no status code.
    if (system === 'ios' && reply.ok) Object.defineProperty(reply, 'status', { value: 0 });
    return reply;
  };
}
