import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { DiffView } from '../steps/diff-view.tsx';
import { FileChange } from '../steps/file-change.tsx';

/** Shows the exact command, file change or arguments that need approval. */
export function ApprovalSubject({ interaction }: { interaction: PendingInteraction }) {
  const { semanticKind, toolInput, surfaceDetails } = interaction;
  const subject = surfaceDetails?.subject ?? JSON.stringify(toolInput, null, 2);
  if (semanticKind === 'file-change') {
    return (
      <FileChange name={subject} input={toolInput} replacedText={surfaceDetails?.replacedText} />
    );
  }
  if (surfaceDetails?.newText !== undefined) {
    const { newText, replacedText = '' } = surfaceDetails;
    return <DiffView path={subject} name={subject} before={replacedText} after={newText} />;
  }
  // A tool without arguments has nothing to show.
  if (!subject) return null;
  return (
    <pre
      tabIndex={0}
      className="selectable min-h-9 overflow-auto rounded-control bg-sunken px-3 py-2 font-mono text-small wrap-anywhere whitespace-pre-wrap"
    >
      {subject}
    </pre>
  );
}
