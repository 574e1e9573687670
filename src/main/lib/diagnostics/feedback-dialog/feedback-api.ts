import * as z from 'zod';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { type FeedbackApiRequest, questionnairePath } from '#shared/diagnostics/questionnaire.ts';
import { getFeedbackSubmissionScope } from '../timeline/account-scope.ts';

const client = new LazyService(() =>
  createServiceClient({
    baseUrl: () => new URL(questionnairePath, getFeedbackSubmissionScope().endpoint).href,
    errorCodes: { default: 'FEEDBACK_QUESTIONNAIRE_FAILED' },
  }),
);

/** Sends one request of the feedback dialog to the feedback service. The page checks the answer. */
export function requestFeedbackApi(
  request: FeedbackApiRequest,
  signal?: AbortSignal,
): Promise<unknown> {
  const call = (options: { method: 'GET' | 'POST'; path: string; json?: object }) =>
    client.get().call({ ...options, signal }, z.unknown());
  switch (request.operation) {
    case 'prepare':
      return call({
        method: 'POST',
        path: 'invitations',
        json: { requestId: request.requestId },
      });
    case 'npsForm':
      return call({ method: 'GET', path: `forms/${request.formId}` });
    case 'npsSubmit': {
      const { operation: _operation, responseId, ...answer } = request;
      return call({ method: 'POST', path: `responses/${responseId}`, json: answer });
    }
  }
}
