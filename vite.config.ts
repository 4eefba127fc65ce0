import { fileURLToPath } from 'node:url';
import vue from '@vitejs/plugin-vue';
import { defineConfig, type Plugin, type UserConfig } from 'vite';

const root = fileURLToPath(new URL('.', import.meta.url));

/** The build translates newer syntax for them, but adds no functions that they lack: see `tests/web-views.test.ts`. */
const OLDEST_WEB_VIEWS = ['ios15.4', 'chrome100'];

/**
 * What the host page and every extension share. Their modules import it by its path, as iPhones before iOS 16.4 know no
 * import maps.
 */
const sharedFrom = (dist: string) => ({ vue: `${dist}/vendor/vue.js`, '@ovd/ui': `${dist}/ui/index.js` });

/** Libraries that only some pages import: found late, each would reload the page while somebody uses it. */
const BUNDLED_AHEAD = [
  '@floating-ui/dom',
  '@noble/ciphers/aes.js',
  '@noble/hashes/hmac.js',
  '@noble/hashes/legacy.js',
  '@noble/hashes/sha2.js',
  '@vueuse/core',
  'dxf',
  'dxf-parser',
  'eventemitter3',
  'jsbarcode',
  'lcms-wasm',
  'libtess',
  'lottie-web/build/player/lottie_light',
  'mqtt',
  'opentype.js/dist/opentype.mjs',
  'pathkit-wasm',
  'pinia',
  'pixi.js',
  'pixi.js/events',
  'potrace-js/src/index.js',
  'potrace-js/src/processPath.js',
  'svgpath',
  'uqr',
  'vue',
  'vue-i18n',
  'vue-router',
  'zod',
];

/** Pages of their own beside the host page; they share nothing with it. */
const PAGES: Record<string, string[]> = {
  recaptcha: [
    'recaptcha/alibaba/alibaba-captcha.html',
    'recaptcha/alibaba/index.html',
    'recaptcha/google/index.html',
  ],
  'planner-admin': ['tools/planner-admin/index.html'],
};

/** A view model finds the handler of an event by the name of its class: no two may be shortened to one. */
const minify = { compress: true, codegen: true, mangle: { keepNames: { class: true, function: false } } };

/** Left open, these keep code in the build that nobody runs. */
const UNUSED_OF_I18N = {
  __VUE_I18N_FULL_INSTALL__: 'false',
  __VUE_I18N_LEGACY_API__: 'false',
  __INTLIFY_PROD_DEVTOOLS__: 'false',
};

function kitStyle(): Plugin {
  return {
    name: 'kit-style',
    transformIndexHtml: () => [
      { tag: 'link', attrs: { rel: 'stylesheet', href: './ui/style.css' }, injectTo: 'head' },
    ],
  };
}

/** With the addresses of the modules that the build leaves out. */
const bundleWithout = (shared: Record<string, string>, output: object = {}) => ({
  external: Object.keys(shared),
  output: { minify, paths: shared, ...output },
});

function library(
  entry: string,
  outDir: string,
  rolldownOptions: ReturnType<typeof bundleWithout>,
): UserConfig['build'] {
  return {
    outDir,
    // The style lies beside its fonts and names them so.
    assetsDir: '',
    copyPublicDir: false,
    rolldownOptions,
    lib: { entry, formats: ['es'], fileName: () => 'index.js', cssFileName: 'style' },
  };
}

function buildOptions(mode: string): UserConfig['build'] {
  if (mode === 'vue') {
    return {
      ...library('scripts/vendor-vue.ts', 'dist/vendor', bundleWithout({})),
      lib: { entry: 'scripts/vendor-vue.ts', formats: ['es'], fileName: () => 'vue.js' },
    };
  }
  if (mode === 'ui') {
    // What loads later shares much with what loads at start: left alone, each shared module is a file.
    const codeSplitting = { groups: [{ name: 'kit', tags: ['$initial' as const] }] };
    const { vue } = sharedFrom('..');
    return library('ui/index.ts', 'dist/ui', bundleWithout({ vue }, { codeSplitting }));
  }
  if (mode.startsWith('exts/'))
    return library(`${mode}/index.ts`, `dist/${mode}`, bundleWithout(sharedFrom('../..')));
  if (mode in PAGES) return { outDir: 'dist', emptyOutDir: false, rolldownOptions: { input: PAGES[mode] } };
  return {
    outDir: 'dist',
    emptyOutDir: false,
    // WebKit never loads a file again whose preload has failed, however often the page asks for it.
    modulePreload: false,
    rolldownOptions: bundleWithout(sharedFrom('..')),
  };
}

/**
 * One source, several builds: `host`, `ui`, `vue` and one for each `exts/<id>`. Vue and the component kit
 * stay outside of host and extensions, so that all of them share one instance.
 */
export default defineConfig(({ mode, command }) => {
  const shares = command === 'build' && (mode === 'host' || mode.startsWith('exts/'));
  return {
    root,
    base: './',
    define: {
      'process.env.NODE_ENV': JSON.stringify(command === 'build' ? 'production' : 'development'),
      ...UNUSED_OF_I18N,
    },
    plugins: [vue(), ...(command === 'build' && mode === 'host' ? [kitStyle()] : [])],
    resolve: {
      alias: [
        { find: /^@\//, replacement: root },
        ...(shares ? [] : [{ find: /^@ovd\/ui$/, replacement: `${root}ui/index.ts` }]),
      ],
    },
    server: { host: '127.0.0.1' },
    optimizeDeps: { include: BUNDLED_AHEAD },
    build: { target: OLDEST_WEB_VIEWS, emptyOutDir: true, ...buildOptions(mode) },
  };
});
