import type { Group, User } from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import type { GraphClient } from '../graph/graph-client.ts';
import { GraphError } from '../graph/graph-error.ts';
import { graphPath } from '../graph/graph-path.ts';
import { field, lines } from './text.ts';
import { createTool, formatPage, limitInput, pageInput } from './tool.ts';

const userFields =
  'id,displayName,mail,userPrincipalName,jobTitle,department,officeLocation,mobilePhone,businessPhones';
/** Without this header, the service refuses a search in the directory. */
const searchHeaders = { headers: { ConsistencyLevel: 'eventual' } };

export const directoryTools = [
  createTool('ms_directory_search_people', {
    description: 'Find colleagues in the organisation by name or address.',
    shape: { text: z.string().min(1), limit: limitInput(15, 50), page: pageInput },
    run: async ({ text, limit, page }, call) => {
      const found = page
        ? await call.graph.getPage<User>(call.openPage(page), undefined, searchHeaders)
        : await call.graph.getPage<User>(
            '/users',
            {
              $search: toSearch(text, ['displayName', 'mail', 'userPrincipalName']),
              $select: userFields,
              $top: limit,
            },
            searchHeaders,
          );
      return formatPage(call, found, formatUser, 'There is no such person.');
    },
  }),

  createTool('ms_directory_get_person', {
    description: "Show a colleague's profile, manager and direct reports.",
    shape: { person: z.string().describe('Id or e-mail address; "me" is the user') },
    run: async ({ person }, { graph }) => {
      const path = person === 'me' ? '/me' : graphPath`/users/${person}`;
      const [user, manager, reports] = await Promise.all([
        graph.get<User>(path, { $select: userFields }),
        readManager(graph, path),
        graph.getAll<User>(`${path}/directReports`, { $select: userFields }, { maxItems: 100 }),
      ]);
      return lines(
        formatUser(user),
        field('Manager', manager && formatName(manager)),
        field('Direct reports', reports.map(formatName).join(', ')),
      );
    },
  }),

  createTool('ms_directory_search_groups', {
    description: 'Find groups and distribution lists of the organisation by name.',
    shape: { text: z.string().min(1), limit: limitInput(15, 50), page: pageInput },
    run: async ({ text, limit, page }, call) => {
      const found = page
        ? await call.graph.getPage<Group>(call.openPage(page), undefined, searchHeaders)
        : await call.graph.getPage<Group>(
            '/groups',
            {
              $search: toSearch(text, ['displayName', 'mail']),
              $select: 'id,displayName,mail,description',
              $top: limit,
            },
            searchHeaders,
          );
      return formatPage(call, found, ({ displayName, mail, description, id }) =>
        lines(displayName, mail, description, field('id', id)),
      );
    },
  }),

  createTool('ms_directory_list_group_members', {
    description: 'List the people in a group.',
    shape: { group_id: z.string(), limit: limitInput(50), page: pageInput },
    run: async ({ group_id: id, limit, page }, call) => {
      const found = page
        ? await call.graph.getPage<User>(call.openPage(page))
        : await call.graph.getPage<User>(graphPath`/groups/${id}/members`, {
            $select: userFields,
            $top: limit,
          });
      return formatPage(call, found, formatUser, 'The group is empty.');
    },
  }),
];

function toSearch(text: string, properties: string[]): string {
  const words = text.replaceAll(/["\\]/g, ' ').trim();
  return properties.map((name) => `"${name}:${words}"`).join(' OR ');
}

/** Returns undefined for somebody without a manager, which the service reports as an error. */
async function readManager(graph: GraphClient, person: string): Promise<User | undefined> {
  try {
    return await graph.get<User>(`${person}/manager`, { $select: userFields });
  } catch (error) {
    if (error instanceof GraphError && error.status === 404) return undefined;
    throw error;
  }
}

function formatUser(user: User): string {
  const phones = [user.mobilePhone, ...(user.businessPhones ?? [])].filter(Boolean);
  const work = [user.jobTitle, user.department, user.officeLocation].filter(Boolean);
  return lines(formatName(user), work.join(', '), phones.join(', '), field('id', user.id));
}

function formatName({ displayName, mail, userPrincipalName }: User): string {
  return `${displayName} <${mail ?? userPrincipalName}>`;
}
