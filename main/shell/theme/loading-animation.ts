/** Two arcs, green and blue, that chase each other around a ring. One turn takes 44 frames. */
const FIRST_FRAME = 20;
/**
 * With 30 frames per second, the 44 frames last about 1.5 seconds.
 */
const LAST_FRAME = 64;
const CENTER = [160, 160, 0];

/**
 * The curve handles of a Lottie keyframe. The movement starts slowly and ends slowly.
 */
const EASE = { i: { x: [0.6], y: [1] }, o: { x: [0.4], y: [0] } };

/**
 * An animated Lottie property, marked by `a: 1`. Each value is wrapped in an array, as the format
 * expects for keyframes.
 */
function track(...keys: [frame: number, value: number][]) {
  return { a: 1, k: keys.map(([t, value]) => ({ t, s: [value], ...EASE })) };
}

/**
 * The constant counterpart of `track`, marked by `a: 0`.
 */
const still = (k: unknown) => ({ a: 0, k });

function transform(rotation: unknown) {
  return { o: still(100), r: rotation, p: still(CENTER), a: still([0, 0, 0]), s: still([100, 100, 100]) };
}

/**
 * A full circle of which the trim shape shows a part. The visible part grows from 4 to 26 percent
 * (12 to 38) at frame 42 and shrinks again. Its start moves by 360 degrees in the same time, so
 * the last frame matches the first and the loop has no jump.
 */
function arc(index: number, name: string, color: number[], offset: number) {
  const middle = (FIRST_FRAME + LAST_FRAME) / 2;
  return {
    ddd: 0,
    ind: index,
    ty: 4,
    nm: name,
    sr: 1,
    ks: { ...transform(still(offset)) },
    ao: 0,
    shapes: [
      {
        ty: 'gr',
        nm: 'ring',
        it: [
          { ty: 'el', d: 1, s: still([200, 200]), p: still([0, 0]), nm: 'circle' },
          { ty: 'st', c: still(color), o: still(100), w: still(40), lc: 2, lj: 2, nm: 'stroke' },
          {
            ty: 'tr',
            p: still([0, 0]),
            a: still([0, 0]),
            s: still([100, 100]),
            r: still(0),
            o: still(100),
            sk: still(0),
            sa: still(0),
          },
        ],
      },
      {
        ty: 'tm',
        s: track([FIRST_FRAME, 0], [middle, 12], [LAST_FRAME, 0]),
        e: track([FIRST_FRAME, 4], [middle, 38], [LAST_FRAME, 4]),
        o: track([FIRST_FRAME, 0], [LAST_FRAME, 360]),
        m: 1,
        nm: 'visible arc',
      },
    ],
    ip: FIRST_FRAME,
    op: LAST_FRAME,
    st: 0,
    bm: 0,
  };
}

/**
 * The two arcs use the same tracks and differ by a fixed 180 degrees, so they stay on opposite
 * sides.
 */
export const loadingAnimation = {
  v: '5.12.2',
  fr: 30,
  ip: FIRST_FRAME,
  op: LAST_FRAME,
  w: 320,
  h: 320,
  nm: 'loading',
  ddd: 0,
  assets: [],
  layers: [
    {
      ddd: 0,
      ind: 1,
      ty: 3,
      nm: 'turn',
      sr: 1,
      ks: transform(track([FIRST_FRAME, 0], [LAST_FRAME, 360])),
      ao: 0,
      ip: FIRST_FRAME,
      op: LAST_FRAME,
      st: 0,
      bm: 0,
    },
    arc(2, 'green', [0, 0.78, 0.4, 1], 0),
    arc(3, 'blue', [0, 0.314, 0.957, 1], 180),
  ],
  markers: [],
  props: {},
};
