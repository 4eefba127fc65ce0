import { hostApps } from './host-apps';

/** The prompts that the native app shows over the page, on a page of their own. */
export const screenPage = `<!doctype html>
<html lang="en">
<meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>Simulated phone</title>
<link rel="icon" href="data:,">
<style>
  :root { color-scheme: light dark; --accent: #1677ff; --good: #12a150; --bad: #d64545 }
  * { box-sizing: border-box }
  body { display: grid; grid-template-rows: auto auto auto 1fr; min-height: 100dvh; max-width: 30rem; margin: 0 auto; padding: 1rem; font: 16px/1.45 system-ui; background: Canvas; color: CanvasText }
  h1 { font-size: 1.1rem; margin: .25rem 0 }
  form { display: flex; flex-wrap: wrap; gap: .5rem 1.5rem; padding: .5rem 0 }
  #links { font-size: .85rem; text-align: left }
  #idle { place-self: center; max-width: 18rem; text-align: center; opacity: .6 }
  dialog { width: min(20rem, 100% - 2rem); padding: 1.75rem 1.5rem 1.25rem; border: 0; border-radius: 20px; text-align: center; box-shadow: 0 8px 40px #0004 }
  dialog::backdrop { background: #0006 }
  .sign { display: grid; place-items: center; width: 4.5rem; height: 4.5rem; margin: 0 auto 1rem; border: 4px solid var(--tone); border-radius: 50%; color: var(--tone); font-size: 1.6rem; font-weight: 600 }
  dialog { --tone: var(--bad) }
  dialog.waiting { --tone: var(--accent) }
  dialog.success { --tone: var(--good) }
  h2 { font-size: 1.15rem; margin: 0 0 .35rem }
  p { margin: 0 0 1.25rem; opacity: .75 }
  button { width: 100%; padding: .7rem; border: 0; border-radius: 99px; background: var(--tone); color: white; font: inherit }
</style>
<h1>Simulated phone</h1>
<form>
  <label>Wi-Fi <select name="wifi"><option>Workshop<option>Home<option value="">off</select></label>
  <label><input type="checkbox" name="vpn"> VPN</label>
  <label>App <select name="host"><option value="${hostApps.machines}">Machines<option value="${hostApps.design}">Design</select></label>
</form>
<p id="links">The page asks for its app when it opens. <a href="/guide">The set-up of the UV printer</a></p>
<div id="idle">What the native app would show over the page appears here.</div>
<dialog><div class="sign"></div><h2></h2><p></p><button>OK</button></dialog>
<script type="module">
  const settings = document.querySelector('form');
  const { wifi, vpn } = await fetch('/network').then((reply) => reply.json());
  settings.wifi.value = wifi;
  settings.vpn.checked = vpn;
  settings.host.value = (await fetch('/host').then((reply) => reply.json())).contentId;
  settings.onchange = () => {
    fetch('/network?' + new URLSearchParams({ wifi: settings.wifi.value, vpn: settings.vpn.checked ? 1 : '' }));
    fetch('/host?' + new URLSearchParams({ contentId: settings.host.value }));
  };

  const dialog = document.querySelector('dialog');
  const find = (selector) => dialog.querySelector(selector);
  let dismissed = 0;
  let shown;
  find('button').onclick = () => {
    dismissed = shown;
    dialog.close();
  };

  async function refresh() {
    const prompt = await fetch('/prompt').then((reply) => reply.json());
    if (!prompt || prompt.time === dismissed) return dialog.close();
    const { tone, sign, title, text, time } = prompt;
    shown = time;
    dialog.className = tone;
    find('.sign').textContent = sign;
    find('h2').textContent = title;
    find('p').textContent = text;
    if (!dialog.open) dialog.showModal();
  }
  const keepFresh = () => refresh().catch(() => {}).then(() => setTimeout(keepFresh, 100));
  keepFresh();
</script>
</html>
`;
