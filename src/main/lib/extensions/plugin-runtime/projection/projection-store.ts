import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { delay } from '#shared/async/abort.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode } from '#shared/errors.ts';
import { createTemporaryDirectory } from '../artifacts/temporary-directory.ts';
import { isMissingPathError } from '../runtime-paths.ts';
import { copyPluginRuntimeTree } from '../staging/runtime-tree.ts';
import {
  baseSkillsName,
  buildOwnerName,
  cleanupStaleBuildArtifacts,
  lockDirectoryName,
  projectedSkillsName,
  type ProjectionManifest,
  projectionMarkerName,
  readProjectionManifest,
  removeTree,
  removeUnusedDirectories,
  temporaryProjectionPrefix,
  touchDirectory,
} from './projection-files.ts';
import { reserveProjectedSkillDirectory, rewriteProjectedSkillName } from './projected-skills.ts';
import { isProjectionLeased } from './snapshot-lease.ts';

/** A directory with the plugins' skills, for engines whose skill tool is strict about names. */
export interface PluginProjection {
  /** "failed" if the directory could not be built. The skills are then read where they are installed. */
  state: 'ready' | 'failed';
  projectionId: string;
  rootDir: string;
  skillsDir: string;
  isolatedBaseSkillsDir?: string;
  /** Maps the id of each skill to the name of its folder in `skillsDir`. */
  runtimeSkillNames: Readonly<Record<string, string>>;
}

export interface ProjectedSkill {
  skillId: string;
  runtimeName: string;
  /** The folder to copy. */
  directory: string;
}

export interface ProjectionRequest {
  projectionId: string;
  snapshotId: string;
  skills: readonly ProjectedSkill[];
  /** With this, the projection has a folder for the ordinary skills that it keeps apart. */
  baseSkills?: readonly ProjectedSkill[];
}

const schemaVersion = 2;
const lockPauseMs = 50;
const lockAttempts = 100;
const concurrentCopies = 4;

/** Builds projections once and reuses them while their content stays the same. */
export class PluginProjectionStore {
  readonly #root: string;
  readonly #scopeDigest: string;
  readonly #builds = new SingleFlight<string, PluginProjection>();

  constructor(projectionRoot: string, scopeDigest: string) {
    this.#root = path.resolve(projectionRoot);
    this.#scopeDigest = scopeDigest;
  }

  /** Returns the projection if it is complete. */
  async find(projectionId: string): Promise<PluginProjection | undefined> {
    const rootDir = this.#directory(projectionId);
    const manifest = await readProjectionManifest(rootDir, this.#scopeDigest);
    return manifest?.projectionId === projectionId ? toProjection(rootDir, manifest) : undefined;
  }

  /** Returns the projection, and builds it if it is missing or damaged. */
  ensure(request: ProjectionRequest): Promise<PluginProjection> {
    return this.#builds.run(request.projectionId, async () => {
      const known = await this.find(request.projectionId);
      if (known) {
        await this.touchProjection(known.rootDir);
        return known;
      }
      return this.#withLock(request.projectionId, async () => {
        const found = await this.find(request.projectionId);
        return found ?? this.#build(request);
      });
    });
  }

  /** Marks the projection as used now. */
  touchProjection(directory: string): Promise<void> {
    return touchDirectory(directory);
  }

  /** Removes what crashes have left behind, and the projections that no turn has used for a week. */
  async prune(now = Date.now()): Promise<void> {
    const entries = await readdir(this.#root, { withFileTypes: true }).catch((error: unknown) => {
      if (isMissingPathError(error)) return [];
      throw error;
    });
    if (entries.length === 0) return;
    await cleanupStaleBuildArtifacts(this.#root, entries, undefined, now);
    await removeUnusedDirectories(this.#root, { isInUse: isProjectionLeased, now });
  }

  async #build({
    projectionId,
    snapshotId,
    skills,
    baseSkills,
  }: ProjectionRequest): Promise<PluginProjection> {
    const rootDir = this.#directory(projectionId);
    const temporary = await createTemporaryDirectory(
      path.join(this.#root, temporaryProjectionPrefix),
    );
    try {
      const owner = JSON.stringify({ scopeDigest: this.#scopeDigest });
      await writeFile(path.join(temporary, buildOwnerName), owner, { mode: 0o600 });
      const names = await copySkills(path.join(temporary, projectedSkillsName), skills);
      if (baseSkills) await copySkills(path.join(temporary, baseSkillsName), baseSkills);
      const manifest: ProjectionManifest = {
        schemaVersion,
        projectionId,
        snapshotId,
        scopeDigest: this.#scopeDigest,
        runtimeSkillNames: names,
        isolatedBaseSkills: baseSkills !== undefined,
      };
      await rm(path.join(temporary, buildOwnerName));
      await writeFileAtomic(path.join(temporary, projectionMarkerName), JSON.stringify(manifest));
      // Whatever is there has failed the check, so nobody has received it.
      await removeTree(rootDir);
      await renameWithRetry(temporary, rootDir);
      return toProjection(rootDir, manifest);
    } finally {
      await removeTree(temporary);
    }
  }

  /** Keeps a second instance of the application from building the same projection. */
  async #withLock<Result>(projectionId: string, work: () => Promise<Result>): Promise<Result> {
    const lock = path.join(this.#root, lockDirectoryName, `${sha256Hex(projectionId)}.lock`);
    await mkdir(path.dirname(lock), { recursive: true, mode: 0o700 });
    let isHeld = false;
    for (let attempt = 0; attempt < lockAttempts && !isHeld; attempt++) {
      try {
        await mkdir(lock);
        isHeld = true;
      } catch (error) {
        if (errorCode(error) !== 'EEXIST') throw error;
        // A build ends with a rename, so going on after a crashed owner is safe.
        if (await this.find(projectionId)) break;
        await delay(lockPauseMs);
      }
    }
    try {
      return await work();
    } finally {
      if (isHeld) await removeTree(lock);
    }
  }

  #directory(projectionId: string): string {
    return path.join(this.#root, projectionId);
  }
}

async function copySkills(
  skillsDir: string,
  skills: readonly ProjectedSkill[],
): Promise<Record<string, string>> {
  await mkdir(skillsDir, { mode: 0o700 });
  const occupiedRuntimeNames = new Set<string>();
  const names = await mapWithConcurrency(skills, concurrentCopies, async (skill) => {
    const { runtimeName, targetSkillDir } = await reserveProjectedSkillDirectory({
      requestedRuntimeName: skill.runtimeName,
      skillId: skill.skillId,
      occupiedRuntimeNames,
      temporarySkillsDir: skillsDir,
    });
    await copyPluginRuntimeTree(skill.directory, targetSkillDir);
    await rewriteProjectedSkillName(targetSkillDir, runtimeName);
    return [skill.skillId, runtimeName] as const;
  });
  return Object.fromEntries(names);
}

function toProjection(rootDir: string, manifest: ProjectionManifest): PluginProjection {
  const { projectionId, runtimeSkillNames, isolatedBaseSkills } = manifest;
  return {
    state: 'ready',
    projectionId,
    rootDir,
    skillsDir: path.join(rootDir, projectedSkillsName),
    ...(isolatedBaseSkills && { isolatedBaseSkillsDir: path.join(rootDir, baseSkillsName) }),
    runtimeSkillNames,
  };
}
