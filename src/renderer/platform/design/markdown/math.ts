import 'katex/dist/katex.min.css';
import type { Options } from 'react-markdown';
import rehypeKatex from 'rehype-katex';
import remarkMath from 'remark-math';

export const remarkPlugins: Options['remarkPlugins'] = [remarkMath];
export const rehypePlugins: Options['rehypePlugins'] = [
  [rehypeKatex, { errorColor: 'currentColor', strict: false, trust: false }],
];

export { copyFormulas } from './copy-formulas.ts';
