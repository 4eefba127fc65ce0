import { switchLabels } from './switch-labels';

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
<p><a id="phone" target="_blank">The phone's screen</a> says when a machine's button has to be pressed.</p>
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
  const labels = ${JSON.stringify(switchLabels)};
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
