import type { gmail_v1 as Gmail } from '@googleapis/gmail';
import { assertSuccess } from '../error-text.ts';
import { type GoogleApi, toCompactReply, toReply } from '../google-api.ts';

interface LabelChange {
  ids: string[];
  addLabelIds?: string[];
  removeLabelIds?: string[];
}

export async function listGmailLabels(google: GoogleApi): Promise<string> {
  const url = `${google.endpoints.gmail}/labels`;
  const answer = await google.json<Gmail.Schema$ListLabelsResponse>(url, 'Gmail list labels error');
  const labels = (answer.labels ?? []).map(({ id, name }) => ({ id, name }));
  return toReply({ count: labels.length, labels });
}

export async function createGmailLabel(
  google: GoogleApi,
  { name }: { name: string },
): Promise<string> {
  const label = await google.json<Gmail.Schema$Label>(
    `${google.endpoints.gmail}/labels`,
    'Gmail create label error',
    {
      method: 'POST',
      json: { name, labelListVisibility: 'labelShow', messageListVisibility: 'show' },
    },
  );
  return toCompactReply({ status: 'label_created', labelId: label.id, name: label.name ?? name });
}

export async function applyGmailLabels(
  google: GoogleApi,
  input: { messageIds: string[]; addLabelIds?: string[]; removeLabelIds?: string[] },
): Promise<string> {
  const { messageIds, addLabelIds = [], removeLabelIds = [] } = input;
  const change = { ids: messageIds, addLabelIds, removeLabelIds };
  await changeLabels(google, change, 'Gmail batch modify error');
  return toCompactReply({ status: 'labels_applied', messageCount: messageIds.length });
}

export async function batchModifyGmailLabels(
  google: GoogleApi,
  input: { message_ids: string[]; add_label_ids?: string[]; remove_label_ids?: string[] },
): Promise<string> {
  const { message_ids: ids, add_label_ids: added = [], remove_label_ids: removed = [] } = input;
  if (!Array.isArray(ids) || ids.length === 0) {
    throw new Error('message_ids must be a non-empty array');
  }
  if (added.length === 0 && removed.length === 0) {
    throw new Error('At least one of add_label_ids or remove_label_ids must be a non-empty array');
  }
  const change = {
    ids,
    ...(added.length > 0 && { addLabelIds: added }),
    ...(removed.length > 0 && { removeLabelIds: removed }),
  };
  await changeLabels(google, change, 'Gmail batchModify error');
  return toReply({ modified_count: ids.length, added_labels: added, removed_labels: removed });
}

export async function archiveGmailMessages(
  google: GoogleApi,
  { messageIds }: { messageIds: string[] },
): Promise<string> {
  await changeLabels(google, { ids: messageIds, removeLabelIds: ['INBOX'] }, 'Gmail archive error');
  return toCompactReply({ status: 'archived', messageCount: messageIds.length });
}

export async function trashGmailMessages(
  google: GoogleApi,
  { messageIds, isSpam }: { messageIds: string[]; isSpam?: boolean },
): Promise<string> {
  const change = {
    ids: messageIds,
    addLabelIds: [isSpam ? 'SPAM' : 'TRASH'],
    removeLabelIds: ['INBOX'],
  };
  await changeLabels(google, change, 'Gmail delete error');
  return toCompactReply({ status: 'trashed', messageCount: messageIds.length });
}

async function changeLabels(
  google: GoogleApi,
  change: LabelChange,
  failure: string,
): Promise<void> {
  const url = `${google.endpoints.gmail}/messages/batchModify`;
  await assertSuccess(await google.send(url, { method: 'POST', json: change }), failure);
}
