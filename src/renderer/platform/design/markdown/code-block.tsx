import { WrapText } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { t } from '../../locale/t.ts';
import { classNames } from '../class-names.ts';
import { CopyButton } from '../copy-button.tsx';
import { IconButton } from '../icon-button.tsx';
import { CodeLines } from './code-lines.tsx';
import './markdown.css';
import { useHighlighting } from './use-highlighting.ts';

const Diagram = lazy(() => import('./diagram.tsx'));

export interface CodeBlockProps {
  code: string;
  language: string;
  /** True while the code is still streaming. */
  isGrowing?: boolean;
}

export function CodeBlock(props: CodeBlockProps) {
  const source = <CodeSource {...props} />;
  if (props.language !== 'mermaid' || props.isGrowing) return source;
  return (
    <Suspense fallback={source}>
      <Diagram code={props.code} source={source} />
    </Suspense>
  );
}

function CodeSource({ code, language }: CodeBlockProps) {
  const [isWrapped, setIsWrapped] = useState(false);
  const { html, length } = useHighlighting(code, language.toLowerCase());
  return (
    <figure className={classNames('code-block', !language && 'code-block-plain')}>
      <figcaption>
        {language && <span className="flex-1 truncate">{language}</span>}
        <IconButton
          icon={WrapText}
          label={t('markdown.wrapLines')}
          size="small"
          aria-pressed={isWrapped}
          onClick={() => setIsWrapped(!isWrapped)}
        />
        <CopyButton text={() => code} label={t('markdown.copyCode')} />
      </figcaption>
      <pre tabIndex={0} className={classNames(isWrapped && 'wrap-anywhere whitespace-pre-wrap')}>
        <code>
          {/* The highlighter escapes the code; the rest of its HTML is spans with class names. */}
          <CodeLines html={html} rest={code.slice(length)} />
        </code>
      </pre>
    </figure>
  );
}
