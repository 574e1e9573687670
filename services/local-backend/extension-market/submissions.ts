import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { skillSubmissionsPath } from '#shared/extension-market/paths.ts';
import { parseJson } from '#shared/json.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { type Call, json, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { categories } from './hub-items.ts';
import { readFrontmatter, readText } from './package-files.ts';
import type { PackageStore } from './package-store.ts';
import { readUploadedDocuments } from './uploaded-package.ts';
import type { Uploads } from './uploads.ts';

interface Options {
  accounts: Pick<Accounts, 'route'>;
  folder: string;
  /** Receives the accepted packages. */
  packageFolder: string;
  store: PackageStore;
  uploads: Uploads;
}

const listingSchema = z.looseObject({
  name: z.string().optional(),
  name_cn: z.string().optional(),
  description: z.string().optional(),
  category: z.string().optional(),
});

const submissionSchema = z.object({
  submission_id: z.string(),
  identity: z.string(),
  client_source_id: z.string(),
  version: z.string(),
  listing: listingSchema,
  status: z.enum(['approved', 'rejected']),
  reject_reason: z.string(),
  created_at: z.number(),
  updated_at: z.number(),
});

type Submission = z.infer<typeof submissionSchema>;

const requestSchema = z.object({
  version: z.string(),
  client_source_id: z.string().optional(),
  upload_id: z.string(),
  listing: listingSchema,
});

const pageSchema = z.object({
  page: z.coerce.number().int().min(1).default(1),
  page_size: z.coerce.number().int().min(1).max(100).default(20),
  search: z.string().default(''),
});

const notFound = json({ code: 'not_found' }, 404);

/**
 * Takes submissions for the public market. Nobody reviews them here: a package that can be installed is published at
 * once, and any other is rejected with the reason.
 */
export class Submissions {
  readonly #options: Options;
  readonly #state: StateFile<Submission[]>;

  constructor(options: Options) {
    this.#options = options;
    this.#state = new StateFile({
      file: path.join(options.folder, 'market-submissions.json'),
      schema: z.array(submissionSchema),
      initial: () => [],
    });
  }

  get routes(): Route[] {
    const { accounts, uploads } = this.#options;
    const withOwn =
      (respond: (submission: Submission, access: Access, call: Call) => Reply | Promise<Reply>) =>
      (access: Access, call: Call): Reply | Promise<Reply> => {
        const found = this.#listOwn(access).find((one) => one.submission_id === call.params.id);
        return found ? respond(found, access, call) : notFound;
      };
    return [
      accounts.route('POST', `${skillSubmissionsPath}/upload-credentials`, (access) =>
        json(uploads.issue(access)),
      ),
      accounts.route('GET', skillSubmissionsPath, (access, call) => this.#list(access, call)),
      accounts.route('POST', skillSubmissionsPath, (access, call) => this.#submit(access, call)),
      accounts.route(
        'GET',
        `${skillSubmissionsPath}/:id`,
        withOwn((submission) => json(toRecord(submission))),
      ),
      accounts.route(
        'POST',
        `${skillSubmissionsPath}/:id/resubmit`,
        withOwn((submission, access, call) => this.#submit(access, call, submission)),
      ),
    ];
  }

  #list(access: Access, { url }: Call): Reply {
    const query = pageSchema.safeParse(Object.fromEntries(url.searchParams)).data;
    if (!query) return json({ code: 'INVALID_REQUEST' }, 400);
    const { page, page_size: size, search } = query;
    const matching = this.#listOwn(access).filter(({ listing }) =>
      [listing.name, listing.name_cn, listing.description]
        .join('\n')
        .toLowerCase()
        .includes(search.trim().toLowerCase()),
    );
    return json({
      items: matching.slice((page - 1) * size, page * size).map(toRecord),
      pagination: {
        total_count: matching.length,
        max_page: Math.max(1, Math.ceil(matching.length / size)),
      },
    });
  }

  async #submit(access: Access, { body }: Call, earlier?: Submission): Promise<Reply> {
    const request = requestSchema.safeParse(parseJson(body.toString())).data;
    const zip = request && this.#options.uploads.take(request.upload_id, access);
    if (!request || !zip) return json({ code: 'INVALID_REQUEST' }, 400);
    const { listing, version } = request;
    if (listing.category && !categories.some(({ code }) => code === listing.category)) {
      return json({ code: 'INVALID_CATEGORY', message: 'The market has no such category' }, 400);
    }
    const sourceId = earlier?.client_source_id ?? request.client_source_id ?? '';
    const problem = await this.#findProblem(access, sourceId, zip);
    if (!problem) {
      const directory = path.join(this.#options.packageFolder, 'skills');
      mkdirSync(directory, { recursive: true, mode: 0o700 });
      writeFileSync(path.join(directory, `${sourceId}.zip`), zip, { mode: 0o600 });
    }
    const now = Date.now();
    const submission: Submission = {
      submission_id: earlier?.submission_id ?? randomUUID(),
      identity: access.identity.id,
      client_source_id: sourceId,
      version,
      listing: { ...earlier?.listing, ...listing },
      status: problem ? 'rejected' : 'approved',
      reject_reason: problem ?? '',
      created_at: earlier?.created_at ?? now,
      updated_at: now,
    };
    this.#state.update((all) => [
      submission,
      ...all.filter((one) => one.submission_id !== submission.submission_id),
    ]);
    return json(toRecord(submission));
  }

  async #findProblem({ identity }: Access, id: string, zip: Buffer): Promise<string | undefined> {
    if (!validateFolderName(id) || id.startsWith('.')) return 'The folder name is not valid.';
    const isOwn = this.#state
      .read()
      .some((one) => one.client_source_id === id && one.identity === identity.id);
    if (!isOwn && this.#options.store.find('skills', id)) {
      return 'The market already has a skill of this name.';
    }
    try {
      const { name, description } = readFrontmatter(
        readText(await readUploadedDocuments(zip), 'SKILL.md'),
      );
      if (!name) return 'SKILL.md has no name.';
      if (!description) return 'SKILL.md has no description.';
    } catch {
      return 'The package cannot be read.';
    }
    return undefined;
  }

  #listOwn({ identity }: Access): Submission[] {
    return this.#state.read().filter((one) => one.identity === identity.id);
  }
}

function toRecord({ identity: _identity, listing, ...submission }: Submission): object {
  return { ...listing, ...submission, type: 'skill', available_actions: ['resubmit'] };
}
