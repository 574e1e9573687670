import { readDataEntry } from '../../json.ts';
import { AppStructureError, isDisplayText, requireRecord } from '../structure.ts';
import { isAbsolutePath } from './identifiers.ts';
import { readGeneratedDenseArrayItems } from './schema-descriptors.ts';

const maxIdLength = 512;
const maxSkillIdLength = 256;

/** The task beside which an application works. */
export interface MainSessionReference {
  readonly id: string;
  readonly revision: number;
  readonly workspaceId?: string;
}

/** The folders of a task, as application code sees them. */
export interface ChatWorkspace {
  readonly chat: MainSessionReference;
  readonly workingDirectory: string;
  /** Holds the uploads directory. */
  readonly managedDirectory: string;
  readonly outputDirectory: string | null;
  readonly uploadsDirectory: string | null;
  readonly additionalDirectories: readonly string[];
}

/** Which of the host's skills an application's agent may use. */
export interface HostSkillsPolicy {
  readonly inherit: boolean;
  readonly include?: readonly string[];
  readonly exclude?: readonly string[];
}

export function requireMainSession(value: unknown, label: string): MainSessionReference {
  const { id, revision, workspaceId } = requireRecord(value, label);
  if (!Number.isSafeInteger(revision) || Number(revision) < 0) {
    throw new AppStructureError(`${label}.revision must be a non-negative safe integer`);
  }
  return Object.freeze({
    id: requireId(id, `${label}.id`),
    revision: Number(revision),
    ...(workspaceId !== undefined && {
      workspaceId: requireId(workspaceId, `${label}.workspaceId`),
    }),
  });
}

function requireId(value: unknown, label: string): string {
  if (isDisplayText(value, maxIdLength)) return value;
  throw new AppStructureError(`${label} must be a text of 1 to ${maxIdLength} characters`);
}

export function normalizeChatWorkspace(value: unknown): ChatWorkspace {
  const record = requireRecord(value, 'Chat workspace');
  const directories = readGeneratedDenseArrayItems(record.additionalDirectories);
  if (!directories) throw new AppStructureError('Workspace additional directories are invalid');
  const orNone = (key: string): string | null =>
    record[key] === null ? null : requireDirectory(record[key], key);
  return Object.freeze({
    chat: requireMainSession(record.chat, 'Workspace Chat'),
    workingDirectory: requireDirectory(record.workingDirectory, 'workingDirectory'),
    managedDirectory: requireDirectory(record.managedDirectory, 'managedDirectory'),
    outputDirectory: orNone('outputDirectory'),
    uploadsDirectory: orNone('uploadsDirectory'),
    additionalDirectories: Object.freeze(
      directories.map((directory) => requireDirectory(directory, 'additionalDirectories')),
    ),
  });
}

function requireDirectory(value: unknown, key: string): string {
  if (isAbsolutePath(value)) return value;
  throw new AppStructureError(`Chat workspace ${key} must be an absolute path`);
}

export function normalizeHostSkillsPolicy(value: unknown): HostSkillsPolicy | undefined {
  if (value === undefined) return undefined;
  const policy = requireRecord(value, 'Host Skills policy');
  for (const key of Reflect.ownKeys(policy)) {
    if (key !== 'inherit' && key !== 'include' && key !== 'exclude') {
      throw new AppStructureError(`Host Skills policy contains unsupported field: ${String(key)}`);
    }
    if (readDataEntry(policy, key)) continue;
    throw new AppStructureError(
      `Host Skills policy field must be an enumerable data property: ${key}`,
    );
  }
  if (typeof policy.inherit !== 'boolean') {
    throw new AppStructureError('Host Skills policy inherit must be a boolean');
  }
  return Object.freeze({
    inherit: policy.inherit,
    ...(policy.include !== undefined && { include: readSkillIds(policy.include, 'include') }),
    ...(policy.exclude !== undefined && { exclude: readSkillIds(policy.exclude, 'exclude') }),
  });
}

function readSkillIds(value: unknown, field: string): readonly string[] {
  const items = readGeneratedDenseArrayItems(value);
  if (!items) throw new AppStructureError(`Host Skills policy ${field} must be an array`);
  const ids = items.map((id, index) => {
    if (isDisplayText(id, maxSkillIdLength)) return id;
    throw new AppStructureError(`Host Skills policy ${field}[${index}] must be a Host Skill id`);
  });
  return Object.freeze([...new Set(ids)].toSorted());
}
