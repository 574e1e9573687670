import { createHash } from 'node:crypto';
import type * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import {
  slotOccurrencesPath,
  slotRegistrationSchema,
  slotRequeueSchema,
} from '#shared/scheduled-tasks/slot-protocol.ts';
import { type Call, HttpError, json, type Reply, type Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';

const grantMs = 2 * 60_000;

/**
 * Grants each occurrence of a scheduled task its own time: with one user there is no load to spread. The
 * occurrence's id holds that time, so the service needs no state and survives a restart.
 */
export class SlotService {
  readonly #accounts: Pick<Accounts, 'requireAccess'>;

  constructor({ accounts }: { accounts: Pick<Accounts, 'requireAccess'> }) {
    this.#accounts = accounts;
  }

  get routes(): Route[] {
    const route = (
      method: Route['method'],
      path: string,
      handle: (call: Call) => Reply,
    ): Route => ({
      method,
      path: slotOccurrencesPath + path,
      handle: (call) => {
        this.#accounts.requireAccess(call);
        return handle(call);
      },
    });
    return [
      route('POST', '', register),
      route('GET', '/:id', query),
      route('POST', '/:id/requeue', requeue),
    ];
  }
}

function register(call: Call): Reply {
  const { client_instance_id, task_id, scheduled_at } = readBody(call, slotRegistrationSchema);
  const executeAt = Date.parse(scheduled_at);
  if (executeAt < Date.now()) return json({ error_code: 'too_late' }, 409);
  const owner = createHash('sha256').update(`${client_instance_id}\n${task_id}`).digest('hex');
  return describe(owner.slice(0, 16), executeAt);
}

function query(call: Call): Reply {
  return describe(...readId(call));
}

function requeue(call: Call): Reply {
  readBody(call, slotRequeueSchema);
  const [owner, executeAt] = readId(call);
  return describe(owner, Math.max(executeAt, Date.now()));
}

function describe(owner: string, executeAt: number): Reply {
  const now = Date.now();
  return json({
    data: {
      occurrence_id: `${owner}-${executeAt}`,
      status: now > executeAt + grantMs ? 'expired' : 'granted',
      server_time: new Date(now),
      execute_at: new Date(executeAt),
      expires_at: new Date(executeAt + grantMs),
    },
  });
}

function readId({ params }: Call): [owner: string, executeAt: number] {
  const [, owner, executeAt] = /^([\da-f]{16})-(\d{1,15})$/.exec(params.id ?? '') ?? [];
  if (!owner) throw new HttpError('NOT_FOUND', json({ error_code: 'occurrence_not_found' }, 404));
  return [owner, Number(executeAt)];
}

function readBody<Body>({ body }: Call, schema: z.ZodType<Body>): Body {
  const parsed = schema.safeParse(parseJson(body.toString()));
  if (!parsed.success)
    throw new HttpError('BAD_REQUEST', json({ error_code: 'invalid_request' }, 400));
  return parsed.data;
}
