import { Notice } from '#renderer/platform/design/notice.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useMemorySettings } from '../use-memory-settings.ts';
import { TextEditor } from './text-editor.tsx';

export function InstructionsTab() {
  const isInUse = useMemorySettings().settings.awarenessEnabled;
  return (
    <>
      {!isInUse && <Notice tone="info">{t('memory.instructions.off')}</Notice>}
      <div className="flex flex-col gap-8">
        <TextEditor name="AGENTS.md" textKey="memory.agents" isInUse={isInUse} />
        <TextEditor name="SOUL.md" textKey="memory.soul" isInUse={isInUse} />
      </div>
    </>
  );
}
