import { useEffect, useState } from 'react';
import ReactMarkdown, { type Components, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CodeBlock } from './code-block.tsx';
import { MarkdownLink } from './link.tsx';
import { mendTree } from './mend-tree.ts';
import { closeUnfinished, hasMath, prepareSource } from './prepare-source.ts';
import { RemoteImage } from './remote-image.tsx';

const components: Components = {
  a: ({ href, children }) => <MarkdownLink href={href}>{children}</MarkdownLink>,
  img: ({ src, alt }) => <RemoteImage src={src} alt={alt} />,
  table: ({ children }) => (
    <div className="table-frame" tabIndex={0}>
      <table>{children}</table>
    </div>
  ),
  pre({ node }) {
    const [code] = node?.children ?? [];
    if (code?.type !== 'element') return null;
    const [text] = code.children;
    const names = code.properties.className;
    const language = Array.isArray(names) ? String(names[0]).replace('language-', '') : '';
    const source = text?.type === 'text' ? text.value.replace(/\n$/, '') : '';
    return <CodeBlock code={source} language={language} />;
  },
};

type MathPlugins = Pick<Options, 'remarkPlugins' | 'rehypePlugins'>;
let loadedMath: MathPlugins | undefined;

/** Everything but top-level code. Raw HTML is shown as text. */
export function Prose({ source, isGrowing }: { source: string; isGrowing: boolean }) {
  const prepared = prepareSource(isGrowing ? closeUnfinished(source) : source);
  const math = useMathPlugins(hasMath(prepared));
  return (
    <ReactMarkdown
      remarkPlugins={[
        [remarkGfm, { singleTilde: false }],
        ...(math?.remarkPlugins ?? []),
        mendTree,
      ]}
      rehypePlugins={math?.rehypePlugins}
      components={components}
    >
      {prepared}
    </ReactMarkdown>
  );
}

/** Formulas bring a large library, which is loaded with the first of them. */
function useMathPlugins(isNeeded: boolean): MathPlugins | undefined {
  const [, setLoaded] = useState(loadedMath);
  useEffect(() => {
    if (!isNeeded || loadedMath) return;
    void import('./math.ts').then((plugins) => {
      loadedMath = plugins;
      setLoaded(plugins);
    });
  }, [isNeeded]);
  return isNeeded ? loadedMath : undefined;
}
