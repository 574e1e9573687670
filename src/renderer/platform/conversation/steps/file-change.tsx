import { fileNameOf } from '#shared/files/file-name.ts';
import { asText } from './as-text.ts';
import { DiffView } from './diff-view.tsx';

interface FileChangeProps {
  /** The input of a Write or Edit call. */
  input: Record<string, unknown>;
  /** The display name; defaults to the file name. */
  name?: string;
  /** The current content of the file, when the tool replaces all of it. */
  replacedText?: string;
}

/** Shows the content of a new file, or the lines that change in an existing one. */
export function FileChange({ input, name, replacedText }: FileChangeProps) {
  const path = asText(input.file_path);
  return (
    <DiffView
      path={path}
      name={name ?? fileNameOf(path)}
      before={replacedText ?? asText(input.old_string)}
      after={asText(input.new_string ?? input.content)}
    />
  );
}
