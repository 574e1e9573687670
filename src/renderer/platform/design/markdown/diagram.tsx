import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Code, Workflow } from 'lucide-react';
import mermaid from 'mermaid';
import { useState, type ReactNode } from 'react';
import { t } from '../../locale/t.ts';
import { resolvedThemeAtom } from '../../theme/theme.ts';
import { CopyButton } from '../copy-button.tsx';
import { IconButton } from '../icon-button.tsx';

/** A wide diagram scrolls instead of shrinking below this width. */
const smallestWidth = 560;

interface DiagramProps {
  code: string;
  /** The diagram's source, shown on request or when rendering fails. */
  source: ReactNode;
}

export default function Diagram({ code, source }: DiagramProps) {
  const theme = useAtomValue(resolvedThemeAtom);
  const [isSourceShown, setIsSourceShown] = useState(false);
  const { data: drawing } = useQuery({
    queryKey: ['', 'diagram', theme, code],
    // Invalid diagrams are expected, and logging the error would leak the conversation's text.
    queryFn: () => draw(code).catch(() => null),
    staleTime: Infinity,
  });
  if (!drawing) return source;
  const { url, width, height } = drawing;
  return (
    <div className="diagram">
      <div className="diagram-tools">
        <IconButton
          icon={isSourceShown ? Workflow : Code}
          label={isSourceShown ? t('markdown.showDiagram') : t('markdown.showSource')}
          size="small"
          onClick={() => setIsSourceShown(!isSourceShown)}
        />
        {!isSourceShown && <CopyButton text={() => code} label={t('markdown.copyCode')} />}
      </div>
      {isSourceShown ? (
        source
      ) : (
        <div className="overflow-x-auto" tabIndex={0}>
          <img
            src={url}
            width={width}
            height={height}
            alt={t('markdown.diagram')}
            style={{ minWidth: Math.min(width, smallestWidth) }}
          />
        </div>
      )}
    </div>
  );
}

/** Renders the diagram as an image, so that it cannot run scripts, load resources or style the page. */
async function draw(code: string): Promise<{ url: string; width: number; height: number }> {
  const colour = (name: string): string =>
    getComputedStyle(document.documentElement).getPropertyValue(name);
  const { svg, width, height } = await mermaid.render(`diagram-${crypto.randomUUID()}`, code, {
    config: {
      securityLevel: 'strict',
      theme: 'base',
      themeVariables: {
        background: colour('--canvas'),
        primaryColor: colour('--raised'),
        primaryTextColor: colour('--ink'),
        primaryBorderColor: colour('--faint'),
        lineColor: colour('--muted'),
        textColor: colour('--ink'),
      },
    },
  });
  return { url: `data:image/svg+xml;utf8,${encodeURIComponent(svg)}`, width, height };
}
