import * as z from 'zod';
import {
  answerFeedbackPatchSchema,
  answerFeedbackPath,
  type AnswerFeedbackView,
  answerFeedbackViewSchema,
  commentForm,
} from '#shared/diagnostics/answer-feedback.ts';
import { parseJson } from '#shared/json.ts';
import { type Call, json, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Accounts } from '../sign-in/accounts.ts';

const storedSchema = answerFeedbackViewSchema.extend({
  identityId: z.string(),
  sessionId: z.string(),
  turnId: z.string(),
  /** Set for an opinion of one file or link that the turn has made. */
  artifactId: z.string().optional(),
  /** The request that has made the last change. */
  requestId: z.string(),
});
type Stored = z.infer<typeof storedSchema>;

/** Keeps what users think of answers, in `answer-feedback.json`. Nobody else receives it. */
export class AnswerFeedbackService {
  readonly #accounts: Accounts;
  readonly #state: StateFile<Stored[]>;

  constructor({ accounts, folder }: { accounts: Accounts; folder: string }) {
    this.#accounts = accounts;
    this.#state = new StateFile({
      file: `${folder}/answer-feedback.json`,
      schema: z.array(storedSchema),
      initial: () => [],
    });
  }

  get routes(): Route[] {
    const path = `${answerFeedbackPath}/:sessionId/:turnId`;
    return [
      this.#accounts.route('GET', `${answerFeedbackPath}/form`, () =>
        json({ ...commentForm, isLocalOnly: true }),
      ),
      ...[path, `${path}/:artifactId`].flatMap((subject) => [
        this.#accounts.route('GET', subject, ({ identity }, call) =>
          json(toView(this.#find(identity.id, call))),
        ),
        this.#accounts.route('PATCH', subject, ({ identity }, call) =>
          this.#change(identity.id, call),
        ),
      ]),
    ];
  }

  #change(identityId: string, call: Call): Reply {
    const { data: patch } = answerFeedbackPatchSchema.safeParse(parseJson(call.body.toString()));
    if (!patch) return json({ error: 'invalid_request' }, 400);
    const { expectedRevision, requestId, ...opinion } = patch;
    const stored = this.#find(identityId, call);
    const view = toView(stored);
    if (stored?.requestId === requestId) return json(view);
    if (view.revision !== expectedRevision) return json(view, 409);
    const { sessionId = '', turnId = '', artifactId } = call.params;
    const { attitude = view.attitude } = opinion;
    // What explains a good answer does not explain a bad one.
    const reasons = attitude === view.attitude ? {} : { reasonOptionIds: [], comment: '' };
    const next = { ...view, ...reasons, ...opinion, revision: view.revision + 1 };
    this.#state.update((all) => [
      ...all.filter((one) => !isAbout(one, identityId, call)),
      { ...next, identityId, sessionId, turnId, artifactId, requestId },
    ]);
    return json(next);
  }

  #find(identityId: string, call: Call): Stored | undefined {
    return this.#state.read().find((one) => isAbout(one, identityId, call));
  }
}

function isAbout(one: Stored, identityId: string, { params }: Call): boolean {
  const names = ['sessionId', 'turnId', 'artifactId'] as const;
  return one.identityId === identityId && names.every((name) => one[name] === params[name]);
}

function toView(stored: Stored | undefined): AnswerFeedbackView {
  const { attitude = 'none', reasonOptionIds = [], comment = '', revision = 0 } = stored ?? {};
  return { attitude, reasonOptionIds, comment, revision };
}
