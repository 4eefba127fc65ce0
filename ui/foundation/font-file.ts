/** The font file for Latin letters, for code that uses it under another name. */
export { default as latinFontFile } from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?url&no-inline';
