/** The page on which a person watches the machines and turns their switches. */
export const controlPage = `<!doctype html>
<html lang="en">
<meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>Simulated machines</title>
<link rel="icon" href="data:,">
<style>
  :root { color-scheme: light dark; --line: #8884; --soft: #8882; --accent: #1677ff }
  * { box-sizing: border-box }
  body { max-width: 30rem; margin: 0 auto; padding: 1rem; font: 15px/1.4 system-ui; background: Canvas; color: CanvasText }
  h1 { font-size: 1.3rem; margin: .25rem 0 1rem }
  article { border: 1px solid var(--line); border-radius: 14px; padding: 1rem; margin-bottom: .75rem }
  header { display: flex; justify-content: space-between; gap: .5rem; align-items: baseline }
  h2 { font-size: 1.05rem; margin: 0 }
  .phase { padding: .1rem .6rem; border-radius: 99px; background: var(--soft) }
  .phase.running, .phase.waiting { background: var(--accent); color: white }
  small { opacity: .7 }
  progress { width: 100%; margin: .6rem 0 0; accent-color: var(--accent) }
  .actions { display: flex; flex-wrap: wrap; gap: .5rem; margin: .75rem 0 }
  button, .actions a { font: inherit; padding: .5rem .9rem; border: 0; border-radius: 10px; background: var(--soft); color: inherit; text-decoration: none }
  button.main { background: var(--accent); color: white }
  label { display: flex; justify-content: space-between; align-items: center; padding: .45rem 0; border-top: 1px solid var(--line) }
  input[type=checkbox] { width: 1.3rem; height: 1.3rem; accent-color: var(--accent) }
  input[type=number] { width: 5.5rem; font: inherit; text-align: right }
  summary { padding: .25rem 0 .5rem }
  img { width: 100%; margin-top: .75rem; border-radius: 10px; background: #f7f7f2 }
  canvas { width: 100%; margin-top: .75rem; border-radius: 10px; background: #f4ead8 }
</style>
<h1>Simulated machines</h1>
<p><a id="phone" target="_blank">The phone's screen</a>, where the machines ask for their button.</p>
<main></main>
<template>
  <article>
    <header><h2></h2><span class="phase"></span></header>
    <small></small>
    <progress></progress>
    <canvas hidden></canvas>
    <img alt="The film" hidden>
    <div class="actions">
      <button class="main" data-action="button">Press the button</button>
      <button data-action="expire">End sessions</button>
      <button data-action="forget">Forget users</button>
      <a target="_blank">Trust in this browser</a>
    </div>
    <details><summary>Switches</summary></details>
  </article>
</template>
<script type="module">
  const labels = {
    power: 'Power plug', lan: 'Network cable', cloud: 'In the cloud', usb: 'USB cable to the phone', lidOpen: 'Lid open',
    keyInserted: 'Key inserted', emergencyStop: 'Emergency stop pressed', refuses: 'Refuses commands',
    refusesQuestions: 'Refuses questions',
    sessionFails: 'Fails to open sessions', silent: 'Hears and answers nothing',
    answerDelay: 'Answers after (ms)', answerTravel: 'Answers are under way for (ms)',
    orderDelay: 'Begins late (ms)', haltDelay: 'Stops late (ms)', settingsDelay: 'Tells new settings after (ms)',
    transferDelay: 'Takes each piece of a file in (ms)', keepsConnections: 'Old firmware: leaves HTTP connections open',
    newFirmware: 'New firmware is out', damagedPackage: 'New firmware: arrives damaged',
    stalledDownload: 'New firmware: download stops half way', lostWhileBurning: 'New firmware: all links lost while it burns',
    keepsOldFirmware: 'New firmware: old version stays',
    dongle: 'Bluetooth dongle plugged in', purifier: 'Purifier: plugged in', purifierDoorOpen: 'Purifier: door open',
    purifierStalled: 'Purifier: fan blocked', oldFilter: 'Purifier: pre-filter used up', newAccessoryFirmware: 'New firmware for accessories is out',
    exhaustFan: 'Exhaust fan installed', costDown: 'Cheaper hardware (after a new connection)', uvHot: 'UV laser too hot', uvBroken: 'UV laser broken',
    materialThickness: 'Plate on the bed: thickness (mm)', turnBroken: 'Rotary attachment and conveyor: motor driver broken',
    homeSwitchStuck: 'Home switch stuck', focusButton: 'Focus turned by hand', flame: 'Flame', moved: 'Machine moved',
    head: 'Laser head: 0 none, 1 to 3 for 5, 10 and 20 W', headLocked: 'Laser head locked', thickness: 'Thickness of the material, mm',
    baseboard: 'Baseplate in', riser: 'Riser in', smokeFan: 'Smoke fan plugged in', airAssist: 'Air assist plugged in', tilted: 'Machine tilted',
    module: 'Module: 0 none, 1 to 3 blue lasers, 4 red laser, 5 inkjet', palletMissing: 'Base plate missing', namesNoTask: 'Older firmware: names no task', laserHot: 'Laser too hot',
    ringCovered: 'A ring of the bed is covered', zAxisStuck: 'Z axis stuck', inkCapOn: 'Ink cap on', cartridgeMissing: 'Ink cartridge missing', ink: 'Cyan ink, %',
    pressing: 'Somebody presses', overheated: 'Overheated', distanceNotFound: 'Calibration finds no distance',
    roaster: 'Roaster connected', asleep: 'Sleeps', otherPhonePrints: 'Another phone sends a print', keepsEnded: 'Ended prints stay in the queue for a minute', inkLevel: 'Ink in the bottles, %',
    blockedNozzles: 'Nozzles: cleanings until they are free',
    fontBusy: 'Font: another one is loading', fontReportLost: 'Font: never loads, never reports',
    sku: 'Heads: 0 one UV, 2 two UV, 3 UV and garment', plate: 'Plate: 0 none, 1 large, 2 small, 3 garment', objectHeight: 'Height of what lies on the plate, mm',
    frontDoorOpen: 'Front door open', rearDoorOpen: 'Rear door open', headTemp: 'Heads: temperature, °C', cyanMissing: 'Cyan cartridge missing',
    whiteStirring: 'White ink: stirred for another (s)', headCare: 'Heads cared for ahead of a print (s)',
    drying: 'A print dries for (s)', wasteFull: 'Waste tank full', wasteMissing: 'Waste tank missing', filter: 'Purifier filter in',
    rotary: 'Rotary attachment plugged in', rollStand: 'Roll stand plugged in', laminator: 'Laminator plugged in', lowPower: 'Sleeps to save power',
    plateTilt: 'Tilt of the plate, 0.01°', newFromBox: 'New from its box',
    moveFails: 'Moves fail half way', sensorDirty: 'Height sensor dirty', nothingFound: 'Height sensor finds nothing', alarm: 'Alarm that lasts, by its number; 0: none',
  };
  const cards = new Map();
  document.querySelector('#phone').href = 'http://' + location.hostname + ':12332/';
  const send = (sn, action, body = {}) =>
    fetch('/machines/' + sn + '/' + action, { method: 'POST', body: JSON.stringify(body) }).then(refresh);

  function createCard({ sn, address, protocol, switches }) {
    const card = document.querySelector('template').content.firstElementChild.cloneNode(true);
    card.id = sn;
    for (const button of card.querySelectorAll('button')) button.onclick = () => send(sn, button.dataset.action);
    const trust = card.querySelector('a');
    trust.href = 'https://' + address + ':28900/';
    if (protocol !== 'new') {
      for (const useless of card.querySelectorAll('a, [data-action=expire], [data-action=forget]')) useless.remove();
    }
    for (const [name, value] of Object.entries(switches)) {
      if (protocol !== 'new' && ['usb', 'sessionFails'].includes(name)) continue;
      const input = Object.assign(document.createElement('input'), { name, min: 0, step: 'any' });
      input.type = typeof value === 'boolean' ? 'checkbox' : 'number';
      input.onchange = () =>
        send(sn, 'switches', { [name]: input.type === 'checkbox' ? input.checked : Number(input.value) });
      const label = document.createElement('label');
      label.append(labels[name] ?? name, input);
      card.querySelector('details').append(label);
    }
    document.querySelector('main').append(card);
    cards.set(sn, card);
    return card;
  }

  /** Draws what the laser has left on the material; a share that falls means a new piece. */
  async function drawWorkpiece(card, { sn, burnt }) {
    const canvas = card.querySelector('canvas');
    if (burnt === undefined || burnt === card.burnt) return;
    if (!card.workpiece || burnt < card.burnt) {
      card.workpiece = await fetch('/machines/' + sn + '/workpiece').then((reply) => reply.json());
    }
    card.burnt = burnt;
    const { width, height, burns } = card.workpiece;
    canvas.hidden = false;
    const scale = (canvas.clientWidth * devicePixelRatio) / width;
    canvas.width = width * scale;
    canvas.height = height * scale;
    const context = canvas.getContext('2d');
    context.scale(scale, scale);
    context.lineWidth = 0.4;
    context.strokeStyle = '#3b2314';
    for (const [x1, y1, x2, y2, power, until] of burns) {
      if (until > burnt) break;
      context.globalAlpha = 0.5 + 0.5 * power;
      context.beginPath();
      context.moveTo(x1, y1);
      context.lineTo(x2, y2);
      context.stroke();
    }
  }

  /** The printer moves the film out line by line. */
  async function showFilm(card, { sn, film, progress }) {
    if (!film) return;
    const picture = card.querySelector('img');
    if (card.film !== film) {
      card.film = film;
      picture.src = (await fetch('/machines/' + sn + '/film').then((reply) => reply.json())).picture;
    }
    picture.hidden = false;
    picture.style.clipPath = 'inset(0 0 ' + 100 * (1 - progress) + '% 0)';
  }

  function show(machine) {
    const card = cards.get(machine.sn) ?? createCard(machine);
    const set = (selector, values) => Object.assign(card.querySelector(selector), values);
    const isWaiting = machine.isWaitingForButton;
    const state = machine.job?.kind === 'frame' ? 'framing' : machine.phase;
    set('h2', { textContent: machine.name });
    set('.phase', { textContent: isWaiting ? 'press the button' : state, className: 'phase ' + (isWaiting ? 'waiting' : machine.phase) });
    set('small', { textContent: [machine.address, machine.firmware, 'app sockets: ' + machine.connections, machine.accessories].filter(Boolean).join(' · ') });
    set('progress', { value: machine.progress, hidden: machine.phase === 'idle' });
    void drawWorkpiece(card, machine);
    void showFilm(card, machine);
    for (const input of card.querySelectorAll('input')) {
      if (input === document.activeElement && input.type === 'number') continue;
      const value = machine.switches[input.name];
      if (input.type === 'checkbox') input.checked = value;
      else input.value = value;
    }
  }

  async function refresh() {
    const machines = await fetch('/machines').then((reply) => reply.json());
    machines.forEach(show);
  }
  const keepFresh = () => refresh().catch(() => {}).then(() => setTimeout(keepFresh, 500));
  keepFresh();
</script>
</html>
`;
