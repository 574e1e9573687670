import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { type Call, json, type Reply } from '../core/call.ts';
import {
  readFrontmatter,
  readPluginManifest,
  readText,
} from '../extension-market/package-files.ts';
import { readUploadedDocuments } from '../extension-market/uploaded-package.ts';
import { Uploads } from '../extension-market/uploads.ts';
import type { Access } from '../sign-in/accounts.ts';
import { selectPage } from './listings.ts';
import type { OrganisationStates, StoredSubmission } from './market-state.ts';

interface Options {
  states: OrganisationStates;
  /** Returns the folder from which an organisation's packages are served. */
  packageFolder: (organisationId: string) => string;
}

const packageSchema = z.looseObject({ upload_id: z.string(), name: z.string().min(1) });
const connectorSchema = z.looseObject({
  server_key: z.string().min(1),
  url: z.url({ protocol: /^https?$/ }),
  display_name: z.string().min(1),
});

const types = { skills: 'skill', plugins: 'plugin', connectors: 'connector' } as const;
const notFound = json({ code: 'not_found' }, 404);

/**
 * Takes what members submit to their organisation's market. Nobody reviews it here: what can be installed is offered at
 * once, and anything else is rejected with the reason.
 */
export class OrganisationSubmissions {
  readonly uploads = new Uploads('/organisation-market/uploads');
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  list(organisationId: string, access: Access, call: Call): Reply {
    const type = call.url.searchParams.get('type');
    const own = this.#listOwn(organisationId, access).filter((one) => !type || one.type === type);
    const { items: submissions, page: pages } = selectPage(own, call);
    return json({ submissions, pages });
  }

  get(organisationId: string, access: Access, { params }: Call): Reply {
    const own = this.#listOwn(organisationId, access);
    const found = own.find((one) => one.submission_id === params.id);
    return found ? json(found) : notFound;
  }

  async submit(organisationId: string, access: Access, { params, body }: Call): Promise<Reply> {
    const kind = (Object.keys(types) as (keyof typeof types)[]).find((one) => one === params.type);
    if (!kind) return notFound;
    const schema = kind === 'connectors' ? connectorSchema : packageSchema;
    const request = schema.safeParse(parseJson(body.toString())).data;
    if (!request) return json({ code: 'invalid_request' }, 400);
    const problem =
      kind === 'connectors'
        ? undefined
        : await this.#publish(
            organisationId,
            access,
            kind,
            request as z.infer<typeof packageSchema>,
          );
    const now = Date.now();
    const submission: StoredSubmission = {
      ...request,
      submission_id: randomUUID(),
      type: types[kind],
      status: problem ? 'rejected' : 'approved',
      ...(problem && { reject_reason: problem }),
      user_id: access.identity.userId,
      created_at: now,
      updated_at: now,
      reviewed_at: now,
    };
    this.#options.states.update(organisationId, ({ submissions }) => ({
      submissions: [submission, ...submissions],
    }));
    return json(submission);
  }

  /** Returns why the package cannot be offered, if so. */
  async #publish(
    organisationId: string,
    access: Access,
    kind: 'skills' | 'plugins',
    { upload_id: uploadId, name }: z.infer<typeof packageSchema>,
  ): Promise<string | undefined> {
    const zip = this.uploads.take(uploadId, access);
    if (!zip) return 'The package was not uploaded.';
    if (!validateFolderName(name) || name.startsWith('.')) return 'The name is not valid.';
    try {
      const files = await readUploadedDocuments(zip);
      const document =
        kind === 'skills'
          ? readFrontmatter(readText(files, 'SKILL.md'))
          : readPluginManifest(files);
      if (!document.name) return 'The package has no name.';
    } catch {
      return 'The package cannot be read.';
    }
    const directory = path.join(this.#options.packageFolder(organisationId), kind);
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    writeFileSync(path.join(directory, `${name}.zip`), zip, { mode: 0o600 });
    return undefined;
  }

  #listOwn(organisationId: string, { identity }: Access): StoredSubmission[] {
    const { submissions } = this.#options.states.read(organisationId);
    return submissions.filter((one) => one.user_id === identity.userId);
  }
}
