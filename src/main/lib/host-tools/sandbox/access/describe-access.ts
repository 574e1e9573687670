import path from 'node:path';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { type AccessRequest, requestedPath } from './access-request.ts';

/** Words the approval card for a path outside the sandbox. */
export function describeAccess(
  request: AccessRequest,
  details: { justification?: string; isOrdinary: boolean; isReusable: boolean },
  t: Translator,
): ApprovalDescription {
  const { operation, objectType, targetPath } = request;
  const target = requestedPath(request);
  return {
    title: t(`sandbox.access.${operation}`, { name: path.basename(target) || target }),
    summary: t(objectType === 'directory' ? 'sandbox.access.folder' : 'sandbox.access.file'),
    subject: targetPath ? `${target} → ${targetPath}` : target,
    reason: details.justification,
    warning: details.isOrdinary ? undefined : t('sandbox.access.sensitive'),
    taskCoverage: details.isReusable ? t('sandbox.access.coverage') : undefined,
  };
}
