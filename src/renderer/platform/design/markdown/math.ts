import 'katex/dist/katex.min.css';
import type { Options } from 'react-markdown';
import rehypeKatex from 'rehype-katex';
import remarkMath from 'remark-math';

/**
 * These define macros. With one that stands for a long text, a short formula would become so large that the window freezes.
 * They and the names that they define are shown as text.
 */
const definitions = 'def gdef edef xdef let futurelet newcommand renewcommand providecommand'.split(
  ' ',
);
const macros = Object.fromEntries(
  definitions.map((name) => [`\\${name}`, `\\text{\\char92 ${name}}`]),
);

interface Node {
  properties?: { style?: unknown };
  children?: Node[];
}

/** In em. */
const maxSize = 1000;

/** A formula can ask for any size, which would put whatever follows it out of reach. */
function limitSizes() {
  const limit = ({ properties, children = [] }: Node): void => {
    if (typeof properties?.style === 'string') {
      properties.style = properties.style.replaceAll(/(?<![\d.])[\d.]+(?:e\+\d+)?em/g, (size) =>
        Number.parseFloat(size) < maxSize ? size : '0',
      );
    }
    children.forEach(limit);
  };
  return limit;
}

export const remarkPlugins: Options['remarkPlugins'] = [remarkMath];
export const rehypePlugins: Options['rehypePlugins'] = [
  [rehypeKatex, { errorColor: 'currentColor', strict: false, trust: false, macros }],
  limitSizes,
];

export { copyFormulas } from './copy-formulas.ts';
