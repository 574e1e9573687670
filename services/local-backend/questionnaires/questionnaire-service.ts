import path from 'node:path';
import * as z from 'zod';
import {
  questionnaireAnswerSchema,
  type QuestionnaireForm,
  questionnairePath,
  type QuestionnaireResponse,
} from '#shared/diagnostics/questionnaire.ts';
import { parseJson } from '#shared/json.ts';
import { translate } from '#shared/locale/translate.ts';
import type { AccountSettings } from '../account/account-settings.ts';
import { type Call, json, languageOf, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Accounts } from '../sign-in/accounts.ts';

const formId = 'satisfaction';
const reasons = ['slow', 'unclear', 'unsolved'] as const;

const storedSchema = z.object({
  responseId: z.string(),
  identityId: z.string(),
  revision: z.int(),
  status: z.enum(['ISSUED', 'SUBMITTED']),
  score: z.int().nullable(),
  comment: z.string(),
  reasonOptionIds: z.array(z.string()),
});
type Stored = z.infer<typeof storedSchema>;

interface Options {
  accounts: Accounts;
  accountSettings: AccountSettings;
  folder: string;
}

/**
 * Asks how satisfied users are after they have given feedback, if `asksAfterFeedback` is set for their identity. The answers
 * stay in `questionnaires.json`.
 */
export class QuestionnaireService {
  readonly #options: Options;
  readonly #state: StateFile<Stored[]>;

  constructor(options: Options) {
    this.#options = options;
    this.#state = new StateFile({
      file: path.join(options.folder, 'questionnaires.json'),
      schema: z.array(storedSchema),
      initial: () => [],
    });
  }

  get routes(): Route[] {
    const { accounts } = this.#options;
    return [
      accounts.route('POST', `${questionnairePath}/invitations`, ({ identity }, call) =>
        this.#invite(identity.id, call),
      ),
      accounts.route('GET', `${questionnairePath}/forms/:formId`, (_account, call) =>
        json(call.params.formId === formId ? buildForm(call) : null),
      ),
      accounts.route('POST', `${questionnairePath}/responses/:responseId`, ({ identity }, call) =>
        this.#answer(identity.id, call),
      ),
    ];
  }

  #invite(identityId: string, call: Call): Reply {
    const { data } = z.object({ requestId: z.string() }).safeParse(parseJson(call.body.toString()));
    if (!data) return json({ error: 'invalid_request' }, 400);
    const { requestId: responseId } = data;
    const isKnown = this.#state.read().some((stored) => stored.responseId === responseId);
    const isAsked = this.#options.accountSettings.get(identityId).asksAfterFeedback;
    if (!isAsked || isKnown) return json({ should_show: false });
    const empty = { revision: 0, score: null, comment: '', reasonOptionIds: [] };
    this.#state.update((all) => [...all, { responseId, identityId, status: 'ISSUED', ...empty }]);
    return json({ should_show: true, invitation_id: responseId, form_id: formId });
  }

  #answer(identityId: string, call: Call): Reply {
    const { data } = questionnaireAnswerSchema.safeParse(parseJson(call.body.toString()));
    const stored = this.#state
      .read()
      .find((one) => one.responseId === call.params.responseId && one.identityId === identityId);
    if (!data || !stored) return json({ error: 'invalid_request' }, data ? 404 : 400);
    if (data.revision !== stored.revision) return json({ error: 'revision_conflict' }, 409);
    const next = { ...stored, ...data, status: 'SUBMITTED' as const, revision: data.revision + 1 };
    this.#state.update((all) =>
      all.map((one) => (one.responseId === next.responseId ? next : one)),
    );
    const { identityId: _owner, ...response } = next;
    return json(response satisfies QuestionnaireResponse);
  }
}

function buildForm(call: Call): QuestionnaireForm {
  const language = languageOf(call);
  const scores = [1, 2, 3, 4, 5] as const;
  return {
    formId,
    question: translate(language, 'questionnaire.question'),
    scoreOptions: scores.map((score) => ({
      score,
      label: translate(language, `questionnaire.score.${score}`),
    })),
    reasonGroups: [
      {
        scores: [1, 2, 3],
        options: reasons.map((id) => ({
          id,
          label: translate(language, `questionnaire.reason.${id}`),
        })),
      },
    ],
  };
}
