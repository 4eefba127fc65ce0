/*
 * Builds the HTML from the current state at each call, with the accounts to sign in with and a
 * checkbox for each switch. A change is posted to /sim/switches at once, without a reload, so a
 * page that is already open doesn't show switches turned elsewhere.
 */
import type { CloudState } from './state';

/**
 * The Record type makes a switch without a label a type error. Each key is also the checkbox's
 * name and the field that is posted: ticking the last one sends {"brokerDown":true}.
 */
const LABELS: Record<keyof CloudState['switches'], string> = {
  captchaRequired: 'Every sign-in wants a captcha',
  captchaPasses: 'Captchas take the user for a human',
  loginsExpired: 'All logins have expired',
  brokerDown: 'The message broker is down',
};

/** The page on which a person turns the cloud's switches. */
export function controlPage({ switches, users }: CloudState): string {
  const rows = Object.entries(LABELS).map(([name, label]) => {
    const isOn = switches[name as keyof typeof LABELS];
    return `<label>${label} <input type="checkbox" name="${name}" ${isOn ? 'checked' : ''}></label>`;
  });
  const accounts = users.map(({ email, password }) => `<li><code>${email}</code> / <code>${password}</code>`);
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>Simulated cloud</title>
<link rel="icon" href="data:,">
<style>
  :root { color-scheme: light dark }
  body { max-width: 30rem; margin: 0 auto; padding: 1rem; font: 15px/1.4 system-ui }
  h1 { font-size: 1.3rem; margin: .25rem 0 1rem }
  ul { padding-left: 1.2rem }
  label { display: flex; justify-content: space-between; align-items: center; padding: .6rem 0; border-top: 1px solid #8884 }
  input { flex: none; width: 1.3rem; height: 1.3rem; accent-color: #1677ff }
</style>
<h1>Simulated cloud</h1>
Accounts:
<ul>${accounts.join('')}</ul>
${rows.join('\n')}
<script>
  addEventListener('change', ({ target }) =>
    fetch('/sim/switches', { method: 'POST', body: JSON.stringify({ [target.name]: target.checked }) }));
</script>
</html>`;
}
