import { readFile } from 'node:fs/promises';
import type { IssueReporter } from '#main/lib/app-connectors/desktop-control/server/issue-tools.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { getFeedbackSubmissionScope } from '../timeline/account-scope.ts';
import { getFeedbackDeliveryService } from './deliveries.ts';
import { type FeedbackPackages, getFeedbackPackages } from './packages.ts';
import type { FeedbackSubmissionService } from './submission-service.ts';
import { type FeedbackRecord, FeedbackSubmissionError } from './types.ts';

interface Deps {
  packages: () => Pick<FeedbackPackages, 'submit'>;
  deliveries: () => Pick<FeedbackSubmissionService, 'getRecordForDiagnostics'>;
  getAccountKey: () => string;
}

const applicationDeps: Deps = {
  packages: getFeedbackPackages,
  deliveries: getFeedbackDeliveryService,
  getAccountKey: () => getFeedbackSubmissionScope().accountScope,
};

/** Submits as feedback what the user's other programs report. Logs stay here, because nobody would have read them. */
export function createIssueReporter({
  packages,
  deliveries,
  getAccountKey,
}: Deps = applicationDeps): IssueReporter {
  const find = (requestId: string) =>
    deliveries().getRecordForDiagnostics(requestId, getAccountKey());
  const read: IssueReporter['read'] = async (requestId) => {
    const record = await find(requestId);
    if (!record) throw new FeedbackSubmissionError('There is no such report', requestId);
    return toIssue(record);
  };
  return {
    read,
    async submit({ requestId, description, sessionId, screenshots }) {
      const known = await find(requestId);
      if (known) return toIssue(known);
      const request = {
        accountKey: getAccountKey(),
        description,
        screenshots: await Promise.all(screenshots.map(readImage)),
        facts: { source: 'desktop-control', ...(sessionId && { sessionId }) },
      };
      const result = await packages().submit(request, requestId);
      if (!result.success) throw new FeedbackSubmissionError(result.message, requestId);
      return read(requestId);
    },
  };
}

function toIssue(record: FeedbackRecord): Awaited<ReturnType<IssueReporter['read']>> {
  const { requestId, diagnosticId = null, createdAt, updatedAt, initiate } = record;
  const facts = parseJson(initiate.extra ?? '');
  const sessionId = isRecord(facts) && typeof facts.sessionId === 'string' ? facts.sessionId : null;
  const chatId = (sessionId && getSubChatById(sessionId)?.chatId) || null;
  const common = { diagnosticId, createdAt, updatedAt };
  const { state, attentionReason, completedResult } = record;
  return {
    submission: { requestId, phase: 'accepted', sessionId, chatId, ...common },
    delivery: { state, attentionReason, url: completedResult?.url, ...common },
  };
}

/** Returns the image as a data URL. Its real type is recognised by its content. */
const readImage = async (file: string): Promise<string> =>
  `data:image/png;base64,${await readFile(file, 'base64')}`;
