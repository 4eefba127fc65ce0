/** The file that the kit's styles take for Latin letters, for whoever shows them under another name. */
export { default as latinFontFile } from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?url&no-inline';
