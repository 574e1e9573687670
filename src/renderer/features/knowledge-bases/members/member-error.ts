import type { t } from '#renderer/platform/locale/t.ts';
import { errorMessage } from '#shared/errors.ts';

const userNotFound = /user(?: with email)? not found:?\s*["']?([^\s"']+)/i;
const duplicateMember =
  /already (?:a |an )?(?:notebook )?member|duplicate member|member already exists/i;

/** Explains why the members could not be changed. The notebook service gives its reasons in words. */
export function mapMemberError(error: unknown, translate: typeof t): string {
  const message = errorMessage(error);
  const email = userNotFound.exec(message)?.[1];
  if (email) return translate('knowledgeBase.membersDialog.errorUserNotFound', { email });
  if (/user does not belong to this organization/i.test(message)) {
    return translate('knowledgeBase.membersDialog.errorUserNotInOrganization');
  }
  if (/insufficient notebook permission/i.test(message)) {
    return translate('knowledgeBase.membersDialog.errorInsufficientNotebookPermission');
  }
  if (duplicateMember.test(message)) {
    return translate('knowledgeBase.membersDialog.errorDuplicateMember');
  }
  return message;
}
