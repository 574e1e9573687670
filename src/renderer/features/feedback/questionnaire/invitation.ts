import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';
import {
  type FeedbackApiRequest,
  questionnaireFormSchema,
  type QuestionnaireForm,
  questionnairePreparationSchema,
  type QuestionnaireResponse,
} from '#shared/diagnostics/questionnaire.ts';

/** Sends a request to the feedback service for the account that the page shows. */
export type FeedbackApi = (request: FeedbackApiRequest, signal?: AbortSignal) => Promise<unknown>;

export interface QuestionnaireLabels {
  title: string;
  comment: string;
  submit: string;
}

export interface NpsInvitation extends Pick<
  QuestionnaireForm,
  'formId' | 'scoreOptions' | 'reasonGroups'
> {
  responseId: string;
  revision: number;
  labels: QuestionnaireLabels & Pick<QuestionnaireForm, 'question'>;
}

type InvitationResult = { kind: 'deny' } | { kind: 'allow'; invitation: NpsInvitation };

/** Returns a function that asks whether the user should be asked about a feedback, and with which questions. */
export function createNpsInvitationLoader(api: FeedbackApi, labels: QuestionnaireLabels) {
  return async ({
    requestId,
    signal,
  }: {
    requestId: string;
    signal?: AbortSignal;
  }): Promise<InvitationResult> => {
    signal?.throwIfAborted();
    const prepared = questionnairePreparationSchema.parse(
      await api({ operation: 'prepare', requestId }, signal),
    );
    if (!prepared.should_show) return { kind: 'deny' };
    const { invitation_id: responseId, form_id: formId } = prepared;
    if (!responseId || !formId) throw invalid('Approved NPS questionnaire is missing');
    const answer = await api({ operation: 'npsForm', formId }, signal);
    if (answer === null) return { kind: 'deny' };
    const form = questionnaireFormSchema.parse(answer);
    if (form.formId !== formId) throw invalid('NPS invitation form changed');
    const { question, scoreOptions, reasonGroups } = form;
    const invitation = { responseId, formId, revision: 0, scoreOptions, reasonGroups };
    return { kind: 'allow', invitation: { ...invitation, labels: { ...labels, question } } };
  };
}

const responseSchema = z
  .object({
    responseId: z.string(),
    revision: z.int().min(0),
    status: z.enum(['ISSUED', 'SUBMITTED']),
    score: z.int().min(1).max(5).nullable(),
    comment: z.string(),
    reasonOptionIds: z.array(z.string()),
  })
  .refine(({ status, score }) => status === 'ISSUED' || score !== null);

/** Returns a copy of the stored answer. Throws if it belongs to another questionnaire or is incomplete. */
export function validateNpsResponse(
  response: unknown,
  expectedResponseId: string,
): QuestionnaireResponse {
  const { data } = responseSchema.safeParse(response);
  if (data?.responseId === expectedResponseId) return data;
  throw invalid('NPS response does not match the supported questionnaire');
}

function invalid(message: string): CodedError {
  return new CodedError('FEEDBACK_QUESTIONNAIRE_FAILED', { message });
}
