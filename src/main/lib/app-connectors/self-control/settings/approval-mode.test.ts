import { expect, it } from 'vitest';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { handleApprovalMode } from './approval-mode.ts';

it('lets an agent make the approval mode stricter, and never looser', async () => {
  let mode: PermissionMode = 'auto_review';
  const getState = () => ({
    mode,
    source: 'user' as const,
    unavailableModes: ['restricted_access' as const],
  });
  const service = {
    getState,
    setMode: async (next: PermissionMode) => {
      mode = next;
      return getState();
    },
  };
  const update = (approvalMode: string) =>
    handleApprovalMode({ action: 'update', params: { approvalMode } }, service);
  expect(await handleApprovalMode({ action: 'query' }, service)).toMatchObject({
    data: { approvalMode: { value: 'auto_review', options: ['request_approval'] } },
  });
  expect(await update('full_access')).toMatchObject({ success: false });
  expect(await update('request_approval')).toMatchObject({ success: true });
  expect(await update('auto_review')).toMatchObject({ success: false });
  expect(mode).toBe('request_approval');
});
