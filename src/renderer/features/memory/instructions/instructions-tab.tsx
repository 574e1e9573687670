import { TextEditor } from './text-editor.tsx';

export function InstructionsTab() {
  return (
    <div className="flex flex-col gap-8">
      <TextEditor name="AGENTS.md" textKey="memory.agents" />
      <TextEditor name="SOUL.md" textKey="memory.soul" />
    </div>
  );
}
