import { readDataEntry } from '../../json.ts';
import { AppStructureError, isDisplayText, requireRecord } from '../structure.ts';
import { readGeneratedDenseArrayItems } from './schema-descriptors.ts';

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
