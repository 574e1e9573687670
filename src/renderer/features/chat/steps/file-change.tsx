import { fileNameOf } from '#shared/files/file-name.ts';
import { asText } from './as-text.ts';
import { DiffView } from './diff-view.tsx';

interface FileChangeProps {
  /** Of a tool that writes or edits a file. */
  input: Record<string, unknown>;
  /** The file as the reader knows it. */
  name?: string;
}

/** What becomes of a file: all of a new text, or the lines that change. */
export function FileChange({ input, name }: FileChangeProps) {
  const path = asText(input.file_path);
  return (
    <DiffView
      path={path}
      name={name ?? fileNameOf(path)}
      before={asText(input.old_string)}
      after={asText(input.new_string ?? input.content)}
    />
  );
}
