import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Code, Workflow } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { t } from '../../locale/t.ts';
import { resolvedThemeAtom } from '../../theme/theme.ts';
import { CopyButton } from '../copy-button.tsx';
import { readOwnFont, readOwnFontRule } from '../fonts/own-font.ts';
import { IconButton } from '../icon-button.tsx';
import { drawInFrame } from './diagram-frame/draw-in-frame.ts';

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

const tints = ['blue', 'orange', 'green', 'purple', 'yellow', 'pink', 'red'];

/** Gives the slices, bars and branches of a diagram the colours of the interface. */
function toPalette(colour: (name: string) => string) {
  const palette = tints.map((tint) => colour(`--tint-${tint}`));
  const series = Array.from({ length: 12 }, (_, index) => palette[index % palette.length]!);
  const label = colour('--canvas');
  return {
    ...Object.fromEntries(
      series.flatMap((tint, index) => [
        [`pie${index + 1}`, tint],
        [`cScale${index}`, tint],
        [`cScaleLabel${index}`, label],
        ...(index < 8
          ? [
              [`git${index}`, tint],
              [`gitBranchLabel${index}`, label],
            ]
          : []),
      ]),
    ),
    pieSectionTextColor: label,
    pieStrokeColor: label,
    pieOuterStrokeWidth: '0px',
    pieOpacity: '1',
    pieTitleTextSize: '16px',
    pieSectionTextSize: '14px',
    pieLegendTextSize: '14px',
    xyChart: { plotColorPalette: palette.join(', ') },
  };
}

/** Renders the diagram as an image, so that it cannot run scripts, load resources or style the page. */
async function draw(code: string): Promise<{ url: string; width: number; height: number }> {
  const colour = (name: string): string =>
    getComputedStyle(document.documentElement).getPropertyValue(name);
  const { fontFamily } = getComputedStyle(document.body);
  const { svg, width, height } = await drawInFrame({
    code,
    font: await readOwnFont(),
    fontFamily,
    config: {
      securityLevel: 'strict',
      theme: 'base',
      themeVariables: {
        ...toPalette(colour),
        fontSize: '14px',
        background: colour('--canvas'),
        primaryColor: colour('--raised'),
        primaryTextColor: colour('--ink'),
        primaryBorderColor: colour('--faint'),
        lineColor: colour('--muted'),
        textColor: colour('--ink'),
      },
    },
  });
  const style = `${await readOwnFontRule()} :root{--mermaid-fontFamily:${fontFamily}}`;
  const drawing = svg.replace(/<svg[^<>]*>/, (start) => `${start}<style>${style}</style>`);
  return { url: `data:image/svg+xml;utf8,${encodeURIComponent(drawing)}`, width, height };
}
