import { randomUUID } from 'node:crypto';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { PluginDraftPreview } from '#shared/skills/enterprise-market.ts';
import { getEnterpriseSubmissions } from './submissions.ts';

/** The files that users have chosen. Pages know them only by their ids, so they cannot name any other file. */
const drafts = new Map<string, { file: string; identityKey: string }>();
const maxDrafts = 20;

/** Lets the user choose a zipped plugin to submit. Returns null if they cancel. */
export async function selectPluginDraft({
  identityKey,
}: LocalIdentityScope): Promise<{ draftId: string; preview: PluginDraftPreview | null } | null> {
  const { dialogs, windows } = getShell();
  const filters = [{ name: t('plugins.title'), extensions: ['zip'] }];
  const [file] = await dialogs.open(windows.focused() ?? null, { kind: 'file', filters });
  if (!file) return null;
  const preview = await getEnterpriseSubmissions().plugins.inspectDraftPackage(file);
  const draftId = randomUUID();
  const [oldest] = drafts.keys();
  if (oldest !== undefined && drafts.size >= maxDrafts) drafts.delete(oldest);
  drafts.set(draftId, { file, identityKey });
  return { draftId, preview };
}

/** Returns the file of a draft. Throws if this identity has not chosen it. */
export function requirePluginDraft({ identityKey }: LocalIdentityScope, draftId: string): string {
  const draft = drafts.get(draftId);
  if (draft?.identityKey === identityKey) return draft.file;
  throw new CodedError('SUBMISSION_PACKAGE_INVALID');
}
