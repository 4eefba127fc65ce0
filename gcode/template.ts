/*
 * Compiles a template in one pass over its tags into a list of small renderers, which are run in
 * order for each set of values. Open `if` blocks are kept on a stack, and text and values go to
 * the innermost one. Malformed templates fail at compiling, unusable values at rendering.
 */
import { type Expression, parseExpression, type TemplateValues, valueText } from './template-expression';

export type TemplateRenderer = (values: TemplateValues) => string;

/** `${value}`, `<%= value %>` and `<% statement %>`. */
const TAG = /\$\{((?:'[^']*'|[^'}])*)\}|<%=(.*?)%>|<%(.*?)%>/gs;
const OPENING = /^if\s*\((.*)\)\s*\{$/s;

interface Block {
  condition: Expression;
  parts: TemplateRenderer[];
}

/**
 * Compiles the text of a G-code template. Everything outside of tags is copied unchanged: a line that holds
 * only a tag leaves an empty line. The one statement is `if(condition) {`, closed by `}`.
 */
export function compileTemplate(text: string): TemplateRenderer {
  const root: Block = { condition: () => true, parts: [] };
  const open = [root];
  let end = 0;
  for (const tag of text.matchAll(TAG)) {
    const [source, inserted, printed, statement = ''] = tag;
    const block = open.at(-1)!;
    const before = text.slice(end, tag.index);
    block.parts.push(() => before);
    end = tag.index + source.length;

    // `??` keeps an empty `${}` as a value, so that the parser refuses it.
    const value = inserted ?? printed;
    if (value !== undefined) {
      const expression = parseExpression(value);
      block.parts.push((values) => valueText(expression(values)));
    } else if (statement.trim() === '}' && block !== root) {
      open.pop();
    } else {
      const condition = OPENING.exec(statement.trim())?.[1];
      if (condition === undefined) throw new Error(`unknown statement in a template: ${source}`);
      const inner: Block = { condition: parseExpression(condition), parts: [] };
      // `inner` is still empty here; the following tags fill it before anything is rendered.
      block.parts.push((values) => renderBlock(inner, values));
      open.push(inner);
    }
  }
  if (open.length > 1) throw new Error('a block of the template is not closed');
  const rest = text.slice(end);
  root.parts.push(() => rest);
  return (values) => renderBlock(root, values);
}

function renderBlock({ condition, parts }: Block, values: TemplateValues): string {
  return condition(values) ? parts.map((part) => part(values)).join('') : '';
}
