import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { rejectInLocalIdentityPhase1A } from '#main/auth/identity/phase-restriction.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';

/** Stores pasted text as a file of the conversation. Throws while identities are isolated, as the folder is shared. */
export async function writePastedText(
  request: { subChatId: string; text: string; filename?: string },
  {
    userDataDirectory = getDeviceUserDataDir,
    assertAllowed = () => rejectInLocalIdentityPhase1A('files.writePastedText'),
  } = {},
): Promise<{ filePath: string; filename: string; size: number }> {
  assertAllowed();
  const { subChatId, text, filename = `pasted_${Date.now()}.txt` } = request;
  if ([subChatId, filename].some((name) => /^\.{0,2}$|[/\\]/.test(name))) {
    throw new Error('Expected a single path component');
  }
  const root = userDataDirectory();
  const filePath = path.join(root, 'devizovev-sessions', subChatId, 'pasted', filename);
  await mkdir(path.dirname(filePath), { recursive: true });
  await writeFile(filePath, text);
  return { filePath, filename, size: text.length };
}
