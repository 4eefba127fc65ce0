import type { CloudState } from './state';

/** The page on which a person turns the cloud's switches. */
export function controlPage({ switches, users }: CloudState): string {
  const rows = Object.entries(switches).map(
    ([name, on]) => `<label><input type="checkbox" name="${name}" ${on ? 'checked' : ''}> ${name}</label>`,
  );
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>Simulated cloud</title>
<style>body { max-width: 32rem; margin: 2rem auto; font: 16px system-ui } label { display: block; padding: .5rem 0 }</style>
<h1>Simulated cloud</h1>
<p>Accounts: ${users.map(({ email, password }) => `<code>${email}</code> / <code>${password}</code>`).join(', ')}</p>
${rows.join('\n')}
<script>
  addEventListener('change', ({ target }) =>
    fetch('/sim/switches', { method: 'POST', body: JSON.stringify({ [target.name]: target.checked }) }));
</script>
</html>`;
}
