/** An element as a record. Its attributes are written in their order. */
export interface SvgElementRecord {
  tag: string;
  /** Empty attributes are left out. Objects are converted to text only when the element is written. */
  attrs?: Record<string, unknown>;
  children?: SvgContent;
}

/** Texts are markup and are written as they are. */
export type SvgContent = SvgElementRecord | string | readonly (SvgElementRecord | string)[];

const ESCAPES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

const escapeAttribute = (text: string) => text.replace(/[&<>"]/g, (sign) => ESCAPES[sign]!);

export function serializeSvgNode(node: SvgContent | undefined): string {
  if (typeof node === 'string') return node;
  if (Array.isArray(node)) return node.map(serializeSvgNode).join('\n');
  const { tag, attrs = {}, children } = (node ?? {}) as Partial<SvgElementRecord>;
  if (!tag) return '';
  let start = `<${tag}`;
  for (const [name, value] of Object.entries(attrs)) {
    const text = value === null || value === undefined ? '' : String(value);
    if (text !== '') start += ` ${name}="${escapeAttribute(text)}"`;
  }
  return `${start}>${serializeSvgNode(children)}</${tag}>`;
}

/** The program that files name as their creator. The address is also the namespace of the canvas's own attributes. */
const svgGenerator = { name: 'vyx', page: 'urn:vyx:canvas' };

export interface SvgDocumentProps {
  content: SvgContent;
  contentWidth?: number;
  contentHeight?: number;
  viewBox?: readonly number[];
  /** Additional attributes of the root element. */
  svgProps?: Record<string, unknown>;
  /** CSS texts. */
  styleChildren?: readonly string[];
  unit?: string;
}

/** The parts of a document, for templates that combine them in their own way. */
export interface SvgTemplate {
  doc(): SvgContent;
  svg(attributes?: Record<string, unknown>): SvgElementRecord;
  style(styles?: readonly string[]): SvgElementRecord;
}

export type SvgTemplateFunction = (
  props: SvgDocumentProps,
  template: SvgTemplate,
) => SvgContent | null | undefined;

export function svgDocumentTemplate({
  content,
  contentWidth = 0,
  contentHeight = 0,
  viewBox,
  svgProps,
  styleChildren = [],
  unit = 'mm',
}: SvgDocumentProps): SvgTemplate {
  const { name, page } = svgGenerator;
  const template: SvgTemplate = {
    doc: () => ['<?xml version="1.0"?>', `<!-- Created with ${name} (${page}) -->`, template.svg()],
    svg: (attributes) => ({
      tag: 'svg',
      attrs: {
        xmlns: 'http://www.w3.org/2000/svg',
        'xmlns:xlink': 'http://www.w3.org/1999/xlink',
        'xmlns:vyx': page,
        version: '1.1',
        preserveAspectRatio: 'xMinYMin meet',
        width: `${contentWidth}${unit}`,
        height: `${contentHeight}${unit}`,
        viewBox: viewBox?.join(' '),
        ...svgProps,
        ...attributes,
      },
      children: [template.style(), serializeSvgNode(content)],
    }),
    style: (styles = styleChildren) => ({ tag: 'style', children: styles.join('\n') }),
  };
  return template;
}

/** The text of the document. If the template returns nothing, the standard document is used. */
export function renderSvgDocument(props: SvgDocumentProps, template?: SvgTemplateFunction): string {
  const standard = svgDocumentTemplate(props);
  return serializeSvgNode(template?.(props, standard) ?? standard.doc());
}
