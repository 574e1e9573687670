import { isRecord } from '#shared/json.ts';
import { isFilledText, malformed } from './envelope.ts';

interface Organization {
  org_id: string;
  team_id: string;
  [field: string]: unknown;
}

/** The user info of the account service. Unknown fields are kept. */
export interface NativeUserInfo {
  user_id: string;
  is_biz: boolean;
  name?: string;
  /** Only present for members of an organisation. */
  organization?: Organization;
  [field: string]: unknown;
}

type NormalizedUserInfo = NativeUserInfo & { user: NativeUserInfo };

export function readNativeUserInfo(info: unknown): NormalizedUserInfo {
  if (!isRecord(info)) throw malformed('Native user info is invalid');
  const { user_id, is_biz, biz, nickname } = info;
  if (!isFilledText(user_id) || typeof is_biz !== 'boolean') {
    throw malformed('Native user info is missing its identity');
  }
  const name = typeof nickname === 'string' ? nickname.trim() : '';
  // The service's own fields of these names are unchecked, and must not pass for the normalised ones.
  const { name: _name, organization: _organization, ...fields } = info;
  const user: NativeUserInfo = { ...fields, user_id, is_biz, ...(name && { name }) };
  if (is_biz) user.organization = readOrganization(biz);
  return { ...user, user };
}

function readOrganization(biz: unknown): Organization {
  const { org_id, team_id } = isRecord(biz) ? biz : {};
  if (isFilledText(org_id) && isFilledText(team_id)) return { ...(biz as object), org_id, team_id };
  throw malformed('Native enterprise user info is missing its organization or team');
}
