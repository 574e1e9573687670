import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';

const modes = {
  markdown: 'knowledgeBase.previewMarkdown',
  original: 'knowledgeBase.previewOriginal',
} as const;

export type PreviewMode = keyof typeof modes;

interface PreviewModeToggleProps {
  mode: PreviewMode;
  onChange: (mode: PreviewMode) => void;
}

/** Switches between the text that the agent reads and the original file. */
export function PreviewModeToggle({ mode, onChange }: PreviewModeToggleProps) {
  return (
    <div role="group" aria-label={t('knowledgeBase.preview')} className="flex gap-1">
      {Object.entries(modes).map(([id, label]) => (
        <Button
          key={id}
          kind="quiet"
          aria-pressed={id === mode}
          className="aria-pressed:bg-hover aria-pressed:text-ink"
          onClick={() => onChange(id as PreviewMode)}
        >
          {t(label)}
        </Button>
      ))}
    </div>
  );
}
