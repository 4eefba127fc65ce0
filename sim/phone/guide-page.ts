import { RELAY_PORT } from './relay';

/**
 * Stands in for the native screens that lead through the set-up of a UV printer. The page's pushes report how a task goes
 * on.
 */
export const guidePage = `<!doctype html>
<html lang="en">
<meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>Set up the printer</title>
<link rel="icon" href="data:,">
<style>
  :root { color-scheme: light dark; --accent: #1677ff; --bad: #d64545 }
  * { box-sizing: border-box }
  body { display: flex; flex-direction: column; min-height: 100dvh; max-width: 30rem; margin: 0 auto; padding: 1rem; font: 16px/1.45 system-ui; background: Canvas; color: CanvasText }
  small { opacity: .6 }
  h1 { font-size: 1.3rem; margin: .25rem 0 .75rem }
  p { margin: 0 0 .75rem }
  p:empty { display: none }
  ul { list-style: none; padding: 0; margin: 0 }
  li { padding: .6rem 0; border-top: 1px solid #8884 }
  #error { color: var(--bad) }
  #fields label { display: flex; justify-content: space-between; align-items: center; padding: .6rem 0; border-top: 1px solid #8884 }
  input, select { font: inherit }
  progress { width: 100%; accent-color: var(--accent) }
  #buttons { display: grid; gap: .6rem; margin-top: auto; padding-top: 1rem }
  button { padding: .75rem; border: 0; border-radius: 99px; background: #8883; color: inherit; font: inherit }
  button:first-child { background: var(--accent); color: white }
</style>
<small></small><h1></h1><p id="error" role="alert"></p><p id="text"></p><progress hidden></progress><div id="fields"></div><div id="buttons"></div>
<script type="module">
  const texts = await fetch('/guide/texts').then((reply) => reply.json());
  const wordsOf = (code) => texts[code] ?? (/BUSY|RUNNING/.test(code) ? texts['device.pv220.calibrating'] : code);
  const find = (selector) => document.querySelector(selector);

  // Calls the page as the native screens do.
  const socket = new WebSocket('ws://' + location.hostname + ':${RELAY_PORT}');
  await new Promise((resolve) => socket.addEventListener('open', resolve));
  let count = 0;
  const call = (url, payload = {}) =>
    new Promise((resolve, reject) => {
      const requestId = 'guide' + ++count;
      socket.addEventListener('message', function take({ data }) {
        const { requestId: answered, response, fatal } = JSON.parse(data);
        if (answered !== requestId) return;
        socket.removeEventListener('message', take);
        const { code, msg, data: result } = fatal ? { msg: fatal } : JSON.parse(response);
        if (code === 'SUCCESS') resolve(result);
        else if (/NO_ACTIVE_DEVICE|METHOD_NOT_AVAILABLE/.test(code)) reject(new Error('Connect the PV220 in the app first.'));
        else reject(new Error(msg || code));
      });
      socket.send(JSON.stringify({ type: 'rpc', requestId, url, payload }));
    });

  /** Shows a screen and answers which button was pressed. */
  let failure = '';
  function show({ part = '', title, text = '', fields = '', buttons = [], isBusy = false }) {
    find('small').textContent = part;
    find('h1').textContent = title;
    find('#error').textContent = failure;
    find('#text').textContent = text;
    find('#fields').innerHTML = fields;
    find('progress').hidden = !isBusy;
    failure = '';
    return new Promise((resolve) =>
      find('#buttons').replaceChildren(
        ...buttons.map((name) => Object.assign(document.createElement('button'), { textContent: name, onclick: () => resolve(name) })),
      ),
    );
  }

  const isUnderWay = async (url) => (await call(url + '/getState')).running;
  /**
   * Waits for the push that reports the end, and answers whether the task has succeeded. A task that 'url' reports as
   * running isn't started again.
   */
  async function run(screen, start, { name, cancel, payload, url }) {
    let after = (await fetch('/guide/pushes?after=0').then((reply) => reply.json())).at(-1)?.time ?? 0;
    const showStep = (text) => show({ ...screen, text, isBusy: true, buttons: ['Cancel'] }).then(() => call(cancel));
    showStep('');
    if (!url || !(await isUnderWay(url))) {
      const { accepted, code } = await call(start, payload);
      if (!accepted) return fail(code);
    }
    for (;;) {
      const pushes = await fetch('/guide/pushes?after=' + after).then((reply) => reply.json());
      for (const push of pushes) {
        after = push.time;
        const { phase, step, hdr, success, code, errorCode } = push.payload;
        if (push.name === name + 'State') showStep([phase ?? step, hdr && hdr.step + ' / ' + hdr.totalSteps].filter(Boolean).join(' '));
        if (push.name === name + 'Result') return success || fail(code || errorCode);
      }
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
  }
  function fail(code) {
    failure = code === 'CANCELLED' ? '' : wordsOf(code);
    return false;
  }

  // The ink guide continues at the step that the printer has stored.
  const ink = { part: '1 of 3: first ink' };
  const inkSteps = [
    async function detect() {
      const { items, allPass } = await call('pv/inkGuide/runDetection');
      const row = ({ key, pass, blockKey }) => '<li>' + (pass ? '✓ ' : '✗ ') + key + (pass ? '' : '<br><small>' + wordsOf(blockKey) + '</small>');
      const fields = '<ul>' + items.map(row).join('') + '</ul>';
      await show({ ...ink, title: 'What the printer needs', fields, buttons: [allPass ? 'Next' : 'Check again'] });
      return allPass;
    },
    async function prepareHead() {
      await show({ ...ink, title: 'Remove the film', text: 'The head has to come out of its corner.', buttons: ['Move the head'] });
      const { success, code } = await call('pv/inkGuide/parkPrintHead');
      if (!success) return fail(code);
      await show({ ...ink, title: 'Remove the film', text: 'Peel it off the head, then close the lid.', buttons: ['Done'] });
      return true;
    },
    async function whiteInk() {
      const choice = await show({ ...ink, title: 'White ink', text: 'It is pumped around for 90 seconds.', buttons: ['Start', 'Skip'] });
      const payload = { skip: choice === 'Skip' };
      if (payload.skip) return (await call('pv/inkGuide/startWhiteInkCycle', payload)).accepted;
      return run({ ...ink, title: 'White ink' }, 'pv/inkGuide/startWhiteInkCycle', { name: 'inkGuide', cancel: 'pv/inkGuide/cancel', payload });
    },
    async function fillInk() {
      await show({ ...ink, title: 'Fill the ink', text: 'Press each cartridge until it clicks, and put the cover on.', buttons: ['Done'] });
      return true;
    },
    async function needleBreak() {
      const title = 'Nozzles';
      await show({ ...ink, title, text: 'Put the large plate in and open both doors.', buttons: ['Print the pattern'] });
      if (!(await run({ ...ink, title }, 'pv/inkGuide/startNeedleBreak', { name: 'inkGuide', cancel: 'pv/inkGuide/cancel' }))) return false;
      const { heads, retryCount } = await call('pv/inkGuide/getNeedleBreakContext');
      const fields = heads.map((head) => '<label>' + head + ' has no gaps <input type="checkbox" checked name="' + head + '"></label>').join('');
      await show({ ...ink, title, text: 'Look at the pattern. Try ' + (retryCount + 1) + ' of 3.', fields, buttons: ['Confirm'] });
      const choices = Object.fromEntries(heads.map((head) => [head, find('[name=' + head + ']').checked ? 'ok' : 'bad']));
      const { outcome } = await call('pv/inkGuide/confirmNeedleBreak', { choices });
      if (outcome === 'exhausted') failure = 'Some nozzles stay blocked. The support can help.';
      return outcome === 'done';
    },
  ];

  async function inkGuide() {
    let { step } = await call('pv/inkGuide/restore');
    while (step < inkSteps.length) {
      if (!(await inkSteps[step]())) continue;
      step++;
      // The printer stores the other steps by itself.
      if (step < 3 || step === 4) await call('pv/setConfigs', { kv: { guideStep: step } });
    }
  }

  /** Runs a calibration, which can be continued where it has failed. */
  async function calibrate({ part, title, text, url, cancel, name, park }) {
    // This page may have been reloaded during the calibration.
    if (!(await isUnderWay(url)) && !(await makeReady({ part, title, text, url, park }))) return;
    for (let start = '/start'; !(await run({ part, title }, url + start, { name, cancel, url })); start = '/retry') {
      if ((await show({ part, title, buttons: ['Try again', 'Leave'] })) === 'Leave') return;
    }
  }
  async function makeReady({ part, title, text, url, park }) {
    await show({ part, title, text, buttons: ['Begin'] });
    for (;;) {
      const { ok, code } = await call(url + '/prepare');
      if (ok) break;
      fail(code);
      await show({ part, title, text, buttons: ['Check again'] });
    }
    if (!park) return true;
    const { success, code } = await call(url + '/parkPrintHead');
    if (!success) return fail(code);
    await show({ part, title, text: 'Is the plate flat and clean?', buttons: ['Yes'] });
    return true;
  }

  async function alignHeads() {
    const part = 'The last part', title = 'Both heads';
    const { eligible, printCaliComplete } = await call('pv/printCali/getContext');
    if (!eligible || printCaliComplete) return;
    const options = { name: 'printCali', cancel: 'pv/printCali/cancel' };
    for (;;) {
      await show({ part, title, text: 'Two scales are printed on the large plate.', buttons: ['Print'] });
      if (!(await run({ part, title }, 'pv/printCali/start', options))) continue;
      const fields = ['x', 'y'].map((axis) => '<label>' + axis + ' <input type="number" min="-10" max="10" value="0" name="' + axis + '"></label>').join('');
      await show({ part, title, text: 'At which numbers do the lines meet?', fields, buttons: ['Apply'] });
      const payload = { x: Number(find('[name=x]').value), y: Number(find('[name=y]').value) };
      if (await run({ part, title }, 'pv/printCali/apply', { ...options, payload })) return;
    }
  }

  const segments = {
    inkGuide,
    init: () => calibrate({ part: '2 of 3: the sensor', title: 'Initial calibration', text: 'Put the small plate in and close the lid.', url: 'pv/initCali', cancel: 'pv/initCali/reset', name: 'initCali', park: true }),
    scanAlign: () => calibrate({ part: '3 of 3: the sensor and the heads', title: 'Alignment', text: 'Put the large plate in, open both doors and close the lid.', url: 'pv/scanAlign', cancel: 'pv/scanAlign/cancel', name: 'scanAlign' }),
  };

  for (;;) {
    try {
      const { action, focus } = await call('pv/onboarding/decide');
      if (action === 'none') {
        await alignHeads();
        await show({ title: 'Nothing to set up', text: 'The printer is ready, or the page was not opened by the design app.', buttons: ['Ask again'] });
        continue;
      }
      if (action === 'welcome') await show({ title: 'Welcome', text: 'Three steps lead to the first print.', buttons: ['Begin'] });
      await segments[focus || 'inkGuide']();
    } catch (error) {
      failure = error.message;
      await show({ title: 'That did not work', buttons: ['Try again'] });
    }
  }
</script>
</html>
`;
