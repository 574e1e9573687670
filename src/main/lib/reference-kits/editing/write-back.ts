import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import {
  type ContainedFile,
  inspectContainedFile,
  listContainedFiles,
} from '#main/lib/system/contained-files.ts';
import { errorName } from '#shared/errors.ts';
import { writeReferenceKitDocument } from '../document.ts';
import { log } from '../errors.ts';
import { scanPersonalAssets } from '../local-files.ts';
import type {
  ReferenceKitDocument,
  ReferenceKitEditSource,
  ReferenceKitFrontmatter,
  ReferenceKitPersonalResource,
  ReferenceKitRepository,
} from '../types.ts';
import { chooseAssetPath, copyAuthorizedAsset } from './asset-sources.ts';
import { createCoverThumbnails } from './cover-thumbnails.ts';
import { assertReadableLength, type ReferenceKitEditDocument } from './edit-document.ts';
import {
  discardCommittedEditRecords,
  type EditJournal,
  removeUnusedFiles,
  writeJournal,
} from './edit-recovery.ts';
import { ReferenceKitEditError } from './errors.ts';
import { rewritePersonalMarkdownAssets, validateEditMarkdown } from './markdown-assets.ts';

/** Tells the states of a kit apart, also from those of an earlier kit of the same name. */
export type KitState = Pick<ReferenceKitFrontmatter, 'created_at' | 'revision'>;

interface Draft {
  /** A UUID. */
  editId: string;
  /** The kit's name. */
  name: string;
  /** The state of the kit that the draft was copied from. */
  base: KitState;
  directory: string;
  document: ReferenceKitEditDocument;
}

interface Options {
  /** Throws once the change is no longer wanted. */
  check: () => void;
  now?: () => Date;
}

interface PlannedAsset {
  resource: ReferenceKitPersonalResource;
  /** Set for a file that the kit does not have yet. */
  source?: ContainedFile;
}

/** Replaces a kit by its draft. A kill leaves the old or the new kit, and never a mixture. */
export async function writeEditBack(
  repository: Pick<ReferenceKitRepository, 'atomicWrite' | 'root' | 'withEditSource'>,
  draft: Draft,
  { check, now = () => new Date() }: Options,
): Promise<ReferenceKitDocument> {
  const { editId, name, base, document } = draft;
  return repository.withEditSource(
    name,
    async (kit) => {
      const { frontmatter } = kit.doc;
      if (frontmatter.revision !== base.revision || frontmatter.created_at !== base.created_at) {
        const message = 'The kit was changed meanwhile. Begin a new edit and repeat the changes.';
        throw new ReferenceKitEditError('conflict', { message });
      }
      const present = await scanPersonalAssets(kit.directory, { includeCovers: true });
      const planned = await planAssets(draft, kit, present);
      validateEditMarkdown(document, [...planned.keys()]);
      const covers = document.covers.map((cover) => planned.get(cover)!.resource.path);
      const thumbnailAt = (position: number): string =>
        `assets/covers/${editId.slice(0, 8)}-${position + 1}.jpg`;
      const added = [...planned.values()].filter(({ source }) => source);
      const journal: EditJournal = {
        name,
        committed: false,
        files: [
          ...added.map(({ resource }) => resource.path),
          ...covers.map((_cover, position) => thumbnailAt(position)),
          ...present,
        ],
      };
      check();
      await writeJournal(repository.root, editId, journal);
      for (const { resource, source } of added) {
        await copyAuthorizedAsset(source!, path.join(kit.directory, resource.path), check);
      }
      const thumbnails = await createCoverThumbnails(
        covers,
        kit.directory,
        { thumbnailPath: thumbnailAt },
        check,
      );
      const changed = changeFrontmatter(frontmatter, document, {
        updatedAt: now().toISOString(),
        resources: Array.from(planned.values(), ({ resource }) => resource),
        covers: covers.map((cover) => {
          const thumbnail = thumbnails.get(cover);
          return { path: cover, ...(thumbnail !== undefined && { thumbnail_path: thumbnail }) };
        }),
      });
      const mapping = new Map(Array.from(planned, ([old, { resource }]) => [old, resource.path]));
      const markdown = rewritePersonalMarkdownAssets(document.markdown, mapping, {
        allowDotRelative: true,
        preserveUnchangedTargets: true,
      });
      const raw = writeReferenceKitDocument(changed, markdown);
      assertReadableLength(raw);
      await repository.atomicWrite(kit.file, raw, { beforePublish: check });
      // The kit has changed. What follows only clears up, and otherwise the next edit does it.
      try {
        await writeJournal(repository.root, editId, { ...journal, committed: true });
        await removeUnusedFiles(kit.directory, journal.files);
        await discardCommittedEditRecords(repository.root, name);
      } catch (error) {
        log.warn('Failed to clear up after an edit of a kit', { errorName: errorName(error) });
      }
      return { ...kit.doc, frontmatter: changed, markdown };
    },
    () => new ReferenceKitEditError('not_found', { message: 'The kit has been deleted.' }),
  );
}

/** Copies the files of a kit into the folder of its draft. */
export async function copyKitAssets(
  { directory }: Pick<ReferenceKitEditSource, 'directory'>,
  target: string,
  check: () => void,
): Promise<string[]> {
  const files = await scanPersonalAssets(directory);
  for (const file of files) {
    check();
    const { absolute } = await inspectContainedFile(directory, file);
    await mkdir(path.dirname(path.join(target, file)), { recursive: true });
    await copyFile(absolute, path.join(target, file));
  }
  return files;
}

async function listAssets(draft: string): Promise<string[]> {
  const sizes = await listContainedFiles(draft).catch((cause: unknown) => {
    const message = 'The draft may hold only files and folders, and no links.';
    throw new ReferenceKitEditError('invalid_input', { field: 'assets', message, cause });
  });
  return Array.from(sizes.keys())
    .filter((file) => file.startsWith('assets/'))
    .toSorted();
}

/** Returns a digest of each of the draft's files by its path there. */
export async function digestAssets(draft: string): Promise<Map<string, string>> {
  const digests = new Map<string, string>();
  for (const file of await listAssets(draft)) {
    digests.set(file, await digestOf((await inspectContainedFile(draft, file)).absolute));
  }
  return digests;
}

/**
 * Returns the files of the draft by their path there. One that is as it was keeps its place in the kit, whose files are
 * `present`.
 */
async function planAssets(
  { directory: draft }: Draft,
  { directory, doc }: ReferenceKitEditSource,
  present: readonly string[],
): Promise<Map<string, PlannedAsset>> {
  const names = new Map(
    doc.frontmatter.ext.resources.map((resource) => [resource.path, resource.file_name]),
  );
  const taken = new Set(present);
  const planned = new Map<string, PlannedAsset>();
  for (const file of await listAssets(draft)) {
    const source = await inspectContainedFile(draft, file);
    const isKept = present.includes(file) && (await isSameContent(source, directory, file));
    const fileName = path.posix.basename(file);
    // The name that the file had at first, so that no number is added with each change.
    const target = isKept ? file : chooseAssetPath(names.get(file) ?? fileName, taken);
    taken.add(target);
    const resource = {
      path: target,
      file_name: names.get(file) ?? fileName,
      file_size: source.size,
    };
    planned.set(file, isKept ? { resource } : { resource, source });
  }
  return planned;
}

async function isSameContent(
  draft: ContainedFile,
  directory: string,
  file: string,
): Promise<boolean> {
  const current = await inspectContainedFile(directory, file).catch(() => undefined);
  if (current?.size !== draft.size) return false;
  return (await digestOf(current.absolute)) === (await digestOf(draft.absolute));
}

async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}

function changeFrontmatter(
  frontmatter: ReferenceKitFrontmatter,
  document: ReferenceKitEditDocument,
  {
    updatedAt,
    resources,
    covers,
  }: Pick<ReferenceKitFrontmatter['ext'], 'covers' | 'resources'> & { updatedAt: string },
): ReferenceKitFrontmatter {
  const { name_display, description, recommended_prompt: prompt, input_suggestions } = document;
  const { recommended_prompt: _prompt, recommended_inputs: _inputs, ...kept } = frontmatter;
  const { input_suggestions: _suggestions, ...ext } = kept.ext;
  return {
    ...kept,
    name_display,
    description,
    updated_at: updatedAt,
    revision: frontmatter.revision + 1,
    ...(prompt?.trim() && { recommended_prompt: prompt }),
    ext: {
      ...ext,
      resources,
      covers,
      ...(input_suggestions.length > 0 && { input_suggestions }),
    },
  };
}
