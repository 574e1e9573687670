import type { drive_v3 as Drive } from '@googleapis/drive';
import { type GoogleApi, withQuery } from '../google-api.ts';
import { nameGrantee } from './change-files.ts';
import { failureOf } from './file-types.ts';
import { fileUrl } from './read-files.ts';

const label = 'drive.get_file_metadata';
const fields =
  'id,name,driveId,ownedByMe,shared,owners(emailAddress,displayName,me),permissions(type,role,emailAddress,displayName,domain)';

export interface Audience {
  /** The name of the document or folder. */
  name: string;
  /** Empty if only the user can open it. */
  people: string[];
}

/** Tells who else can open a document, or what is put into a folder. */
export async function describeAudience(google: GoogleApi, id: string): Promise<Audience> {
  if (id === 'root') return { name: '', people: [] };
  const url = withQuery(fileUrl(google, id), {
    fields,
    supportsAllDrives: true,
  });
  const found = await google.json<Drive.Schema$File>(url, failureOf(label));
  const { driveId, ownedByMe, shared, owners = [], permissions = [] } = found;
  const name = found.name ?? id;
  if (ownedByMe && !shared && !driveId) return { name, people: [] };
  const people = [
    ...(driveId ? [await readDriveName(google, driveId)] : []),
    ...owners.flatMap(({ me, emailAddress, displayName }) =>
      me ? [] : (emailAddress ?? displayName ?? []),
    ),
    // Google lists the permissions only to those who may change them.
    ...permissions.filter(({ role }) => role !== 'owner').map(nameGrantee),
  ];
  return { name, people: people.length > 0 ? people : [name] };
}

async function readDriveName(google: GoogleApi, driveId: string): Promise<string> {
  const url = `${google.endpoints.drive}/drives/${encodeURIComponent(driveId)}?fields=name`;
  const { name } = await google.json<Drive.Schema$Drive>(url, failureOf(label));
  return name ?? driveId;
}
