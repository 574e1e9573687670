import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SkillHeader } from '#shared/skills/skill-records.ts';
import type { BuiltinSkillLists } from './builtin-lists.ts';
import { type BuiltinFolderEntry, listBuiltinSkillFolderEntries } from './builtin-sources.ts';
import {
  type BuiltinSkillRecord,
  loadBuiltinSkillSnapshot,
  saveBuiltinSkillSnapshot,
} from './defaults/skill-snapshot.ts';
import { skillFolderPath } from './skill-directories.ts';
import { parseSkillMdStrict, readNamedSkillMd, skillDocumentPath } from './skill-document.ts';

export interface BuiltinSourceDeps {
  /** Holds the skills that ship with the application. */
  sourceDirectory: string;
  /** These supply the skills that only a product profile ships. */
  profileSourceDirectories?: readonly string[];
  /** Keeps the headers between starts. */
  snapshot?: { file: string; appVersion: string };
  /** Returns the folders that the product does not offer. */
  excluded: () => readonly string[];
  lists: BuiltinSkillLists;
  platform: NodeJS.Platform;
  log: CategoryLogger;
}

/** Reads the skills that ship with the application. They never change while it runs. */
export class BuiltinSourceCatalog {
  readonly #deps: BuiltinSourceDeps;
  readonly #sourceByFolder = new Map<string, string>();
  readonly #headerByFolder = new Map<string, SkillHeader>();
  #scan: Promise<void> | undefined;

  constructor(deps: BuiltinSourceDeps) {
    this.#deps = deps;
  }

  /** Reads the shipped skills once per process. Concurrent callers share the read, and a failed one is retried. */
  initBuiltinSkillsCache(): Promise<void> {
    this.#scan ??= this.#scanSources().catch((error: unknown) => {
      this.#scan = undefined;
      throw error;
    });
    return this.#scan;
  }

  /** Lists the shipped skills that this product offers on this platform. */
  async listFolderNames(): Promise<string[]> {
    await this.initBuiltinSkillsCache();
    return Array.from(this.#sourceByFolder.keys()).filter((name) => !this.isExcluded(name));
  }

  /** Groups all shipped folders by source: "main", or the directory name of a profile source. */
  async getBuiltinSkillFolderNamesBySource(): Promise<Record<string, string[]>> {
    await this.initBuiltinSkillsCache();
    const bySource: Record<string, string[]> = {};
    for (const [folderName, source] of this.#sourceByFolder) {
      const key = source === this.#deps.sourceDirectory ? 'main' : path.basename(source);
      (bySource[key] ??= []).push(folderName);
    }
    return bySource;
  }

  /** Returns the shipped skill's header, or undefined if its document is invalid. */
  async getHeader(folderName: string): Promise<SkillHeader | undefined> {
    await this.initBuiltinSkillsCache();
    return this.#headerByFolder.get(folderName);
  }

  isExcluded(folderName: string): boolean {
    const { excluded, lists, platform } = this.#deps;
    const isForAnotherPlatform = Object.entries(lists.platformSpecific).some(
      ([name, required]) => name === folderName && required !== platform,
    );
    return isForAnotherPlatform || excluded().includes(folderName);
  }

  sourceOf(folderName: string): string {
    const source = this.#sourceByFolder.get(folderName) ?? this.#deps.sourceDirectory;
    return skillFolderPath(source, folderName);
  }

  async #scanSources(): Promise<void> {
    const { sourceDirectory, profileSourceDirectories = [], snapshot, log } = this.#deps;
    const sources = [sourceDirectory, ...profileSourceDirectories];
    const known = snapshot && (await loadBuiltinSkillSnapshot(snapshot.file, snapshot.appVersion));
    const entries = await listBuiltinSkillFolderEntries(sources, log);
    const records = await Promise.all(
      entries.map((entry) => this.#readRecord(entry, known?.get(entry.folderName))),
    );
    for (const [index, { folderName, sourceDir }] of entries.entries()) {
      this.#sourceByFolder.set(folderName, sourceDir);
      const header = records[index]?.metadata;
      if (header) this.#headerByFolder.set(folderName, header);
    }
    const isKnown = records.every((record) => known?.get(record.folderName) === record);
    if (!snapshot || (isKnown && known?.size === records.length)) return;
    const names = sources.map((source) => path.basename(source));
    await saveBuiltinSkillSnapshot(snapshot.file, {
      appVersion: snapshot.appVersion,
      sources: names,
      records,
    }).catch((error: unknown) => {
      log.warn('Failed to store the builtin skill snapshot', { error: errorMessage(error) });
    });
  }

  /** Returns the known record itself if the document has not changed since. */
  async #readRecord(
    { folderName, sourceDir }: BuiltinFolderEntry,
    known: BuiltinSkillRecord | undefined,
  ): Promise<BuiltinSkillRecord> {
    const source = sourceDir === this.#deps.sourceDirectory ? 'skills' : 'profile-skills';
    const file = skillDocumentPath(skillFolderPath(sourceDir, folderName));
    try {
      const { mtimeNs, size } = await lstat(file, { bigint: true });
      const stamp: [string, string] = [String(mtimeNs), String(size)];
      if (known?.source === source && String(known.stamp) === String(stamp)) return known;
      const document = await readNamedSkillMd(file, parseSkillMdStrict);
      if (document) {
        const contentDigest = sha256Hex(await readFile(file));
        return { source, folderName, stamp, metadata: document.header, contentDigest };
      }
    } catch (error) {
      const fields = { folderName, error: errorMessage(error) };
      this.#deps.log.warn('Failed to read a builtin skill', fields);
    }
    return { source, folderName, stamp: null, metadata: null, contentDigest: null };
  }
}
