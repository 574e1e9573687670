import { findExecutables } from '#main/lib/permissions/policy/executables.ts';

const deleters = ['rm', 'unlink', 'shred'];
const deleterInText = new RegExp(String.raw`(?:^|[\s;&|(/])(?:${deleters.join('|')})\s`);
const hereDocument = /(?<!<)<<-?\s*(['"]?)([A-Za-z_][\w-]*)\1/;

/**
 * Returns whether the command appears to delete files permanently. This prevents accidents; it is not a security
 * boundary.
 */
export function deletesFiles(command: string): boolean {
  const text = withoutHereDocuments(command);
  const programs = findExecutables(text);
  if (!programs) return deleterInText.test(text);
  if (programs.includes('find') && /\s-delete\b/.test(text)) return true;
  return programs.some((program) => deleters.includes(program));
}

/** Removes here-documents, whose text is data even if it looks like a command. */
export function withoutHereDocuments(command: string): string {
  const lines: string[] = [];
  let end: string | undefined;
  for (const line of command.split('\n')) {
    if (end === undefined) {
      lines.push(line.replace(hereDocument, ''));
      end = hereDocument.exec(line)?.[2];
    } else if (line.trim() === end) {
      end = undefined;
    }
  }
  return lines.join('\n');
}
