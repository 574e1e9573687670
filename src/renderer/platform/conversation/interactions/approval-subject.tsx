import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { DiffView } from '../steps/diff-view.tsx';
import { FileChange } from '../steps/file-change.tsx';

/** Matches the Markdown of which a part is not shown: comments, addresses, references and surplus cells. */
const mayHideText = /[<[\]&\\|$]|^(?:---|```|~~~)/m;

/** Shows the exact command, file change or arguments that need approval. */
export function ApprovalSubject({ interaction }: { interaction: PendingInteraction }) {
  const { semanticKind, toolInput, surfaceDetails } = interaction;
  const subject = surfaceDetails?.subject ?? JSON.stringify(toolInput, null, 2);
  if (semanticKind === 'file-change') {
    const { file_path: path, content } = toolInput;
    const isNew = typeof content === 'string' && surfaceDetails?.replacedText === undefined;
    if (isNew && /\.md$/i.test(String(path)) && !mayHideText.test(content)) {
      return <NewDocument name={subject} text={content} />;
    }
    return (
      <FileChange name={subject} input={toolInput} replacedText={surfaceDetails?.replacedText} />
    );
  }
  if (surfaceDetails?.newText !== undefined) {
    const { newText, replacedText = '' } = surfaceDetails;
    return <DiffView path={subject} name={subject} before={replacedText} after={newText} />;
  }
  if (surfaceDetails?.newDocument !== undefined) {
    return <NewDocument name={subject} text={surfaceDetails.newDocument} />;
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

function NewDocument({ name, text }: { name: string; text: string }) {
  return (
    <figure className="flex min-h-12 flex-col overflow-hidden rounded-control border border-line">
      <figcaption className="selectable shrink-0 border-b border-line px-3 py-1 text-small wrap-anywhere text-muted">
        {name}
      </figcaption>
      <div tabIndex={0} className="max-h-80 overflow-auto px-3 py-2">
        <Markdown text={text} keepsLines />
      </div>
    </figure>
  );
}
