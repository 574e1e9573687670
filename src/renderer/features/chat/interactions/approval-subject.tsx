import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { FileChange } from '../steps/file-change.tsx';

/** Exactly what is to be allowed. */
export function ApprovalSubject({ interaction }: { interaction: PendingInteraction }) {
  const { semanticKind, toolInput, surfaceDetails } = interaction;
  const subject = surfaceDetails?.subject ?? JSON.stringify(toolInput, null, 2);
  if (semanticKind === 'file-change') return <FileChange name={subject} input={toolInput} />;
  return (
    <pre
      tabIndex={0}
      className="selectable min-h-9 overflow-auto rounded-control bg-sunken px-3 py-2 font-mono text-[13px] wrap-anywhere whitespace-pre-wrap"
    >
      {subject}
    </pre>
  );
}
