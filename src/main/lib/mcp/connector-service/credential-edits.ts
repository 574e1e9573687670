/**
 * Says what an edit does to stored credentials: removes them, keeps them, or replaces them all. Without a mode the
 * given values are merged into the stored ones.
 */
export type CredentialEditMode = 'clear' | 'keep' | 'replace';

/** Null removes a value. */
export type CredentialEdits = Readonly<Record<string, string | null>>;

export function mergeMcpCredentialEdits(
  stored: Readonly<Record<string, string>> = {},
  edits: CredentialEdits = {},
): Record<string, string> {
  return Object.fromEntries(
    Object.entries({ ...stored, ...edits }).filter(
      (entry): entry is [string, string] => entry[1] !== null,
    ),
  );
}

export function applyCredentialEdits(
  stored: Readonly<Record<string, string>> | undefined,
  edits: CredentialEdits | undefined,
  mode?: CredentialEditMode,
): Record<string, string> {
  if (mode === 'clear') return {};
  if (mode === 'keep') return { ...stored };
  return mergeMcpCredentialEdits(mode === 'replace' ? {} : stored, edits);
}
