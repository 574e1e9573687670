import { createContext, use, useEffect, useState } from 'react';
import ReactMarkdown, {
  defaultUrlTransform,
  type Components,
  type ExtraProps,
  type Options,
} from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { t } from '../../locale/t.ts';
import { closeUnfinished } from './close-unfinished.ts';
import { CodeBlock } from './code-block.tsx';
import { filePathOf, InlineCode } from './file-links.tsx';
import { MarkdownImage } from './image.tsx';
import { limitTree } from './limit-tree.ts';
import { MarkdownLink } from './link.tsx';
import { keepLineBreaks, mendTree } from './mend-tree.ts';
import { hasMath, prepareSource } from './prepare-source.ts';
import { setDirections } from './set-directions.ts';

const components: Components = {
  a: ({ href, children }) => <MarkdownLink href={href}>{children}</MarkdownLink>,
  // This handles only inline code; `pre` renders code blocks itself.
  code: ({ children }) => <InlineCode>{children}</InlineCode>,
  img: ({ src, alt }) => <MarkdownImage src={src} alt={alt} />,
  // The checkbox of a task list item; its text stands beside it.
  input: ({ checked }) => (
    <input
      type="checkbox"
      disabled
      checked={checked}
      aria-label={t(checked ? 'chat.todo.done' : 'chat.todo.open')}
    />
  ),
  table: ({ children, dir }) => (
    <div className="table-frame" tabIndex={0}>
      <table dir={dir}>{children}</table>
    </div>
  ),
  pre: ({ node }) => <NestedCode node={node} />,
};

/** The length of a text that is streaming, or 0. */
const GrowingLengthContext = createContext(0);

/** Renders a code block within a list, a quote or a text with footnotes. */
function NestedCode({ node }: ExtraProps) {
  // Code at the end of a streaming text may be unfinished.
  const isGrowing = node?.position?.end.offset === use(GrowingLengthContext);
  const [code] = node?.children ?? [];
  if (code?.type !== 'element') return null;
  const [text] = code.children;
  const names = code.properties.className;
  const language = Array.isArray(names) ? String(names[0]).replace('language-', '') : '';
  const source = text?.type === 'text' ? text.value.replace(/\n$/, '') : '';
  return <CodeBlock code={source} language={language} isGrowing={isGrowing} />;
}

/** These components render a chunk of rows inside an existing table. */
const partComponents = {
  'table-start': { ...components, table: ({ children }) => children },
  'table-rows': { ...components, table: ({ children }) => children, thead: () => null },
} satisfies Record<string, Components>;

interface ProseProps {
  source: string;
  isGrowing: boolean;
  keepsLines?: boolean;
  part?: keyof typeof partComponents;
}

type MathPlugins = Pick<Options, 'remarkPlugins' | 'rehypePlugins'>;
let loadedMath: MathPlugins | undefined;

/** Renders any Markdown block except top-level code. Raw HTML is shown as text, apart from a few simple tags. */
export function Prose({ source, isGrowing, keepsLines, part }: ProseProps) {
  const prepared = prepareSource(isGrowing ? closeUnfinished(source) : source);
  const math = useMathPlugins(hasMath(prepared));
  return (
    <GrowingLengthContext value={isGrowing ? prepared.length : 0}>
      <ReactMarkdown
        remarkPlugins={[
          [remarkGfm, { singleTilde: false }],
          ...(math?.remarkPlugins ?? []),
          ...(keepsLines ? [keepLineBreaks] : []),
          mendTree,
          setDirections,
        ]}
        rehypePlugins={[...(math?.rehypePlugins ?? []), limitTree]}
        urlTransform={(url) => (filePathOf(url) === undefined ? defaultUrlTransform(url) : url)}
        components={part ? partComponents[part] : components}
      >
        {prepared}
      </ReactMarkdown>
    </GrowingLengthContext>
  );
}

/** Loads the large math library when the first formula appears. */
function useMathPlugins(isNeeded: boolean): MathPlugins | undefined {
  const [, setLoaded] = useState(loadedMath);
  useEffect(() => {
    if (!isNeeded || loadedMath) return;
    void import('./math.ts').then(({ copyFormulas, ...plugins }) => {
      // The browser ignores a listener that it already has.
      document.addEventListener('copy', copyFormulas);
      loadedMath = plugins;
      setLoaded(plugins);
    });
  }, [isNeeded]);
  return isNeeded ? loadedMath : undefined;
}
