import { existsSync, realpathSync } from 'node:fs';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { rewriteMentionPaths } from '#shared/messages/mention-paths.ts';
import { type AppDatabase, writeTransaction } from '../db/database.ts';
import { createPathMover } from './move-paths.ts';

const log = createCategoryLogger('Database');

interface DataFolders {
  /** The agent home, directly in the user's home folder. */
  sdkRoot: string;
  userData: string;
}

/**
 * Lets all stored paths follow the data folders after these were brought to a home folder with another name, for example
 * from a backup. If the former home folder has gone, the user's own folders are expected in the new one too.
 */
export function followMovedHome(database: AppDatabase, { sdkRoot, userData }: DataFolders): void {
  const formerHome = findFormerHome(database, sdkRoot);
  if (formerHome === undefined) return;
  const home = path.dirname(sdkRoot);
  const folders = existsSync(formerHome)
    ? [sdkRoot, userData].filter((folder) => isPathInside(home, folder))
    : [home];
  const moves = folders.flatMap((folder) => {
    const former = path.join(formerHome, path.relative(home, folder));
    const move = createPathMover(former, folder);
    // Most texts are JSON, in which the separators of Windows are escaped.
    return path.sep === '/' ? [move] : [move, createPathMover(escape(former), escape(folder))];
  });
  const move = (text: string): string => moves.reduce((moved, next) => next(moved), text);
  rewriteTexts(database, formerHome, (text) => rewriteMentionPaths(move(text), move));
  log.info('Stored paths follow the data folders', { formerHome, home });
}

/** Returns the home folder that stored paths of tasks name, if the tasks' folders now lie in the current one. */
function findFormerHome({ $client }: AppDatabase, sdkRoot: string): string | undefined {
  const marker = path.sep + path.basename(sdkRoot) + path.sep;
  const stored = $client
    .prepare<[object], string>(
      `SELECT worktree_path FROM chats
       WHERE instr(worktree_path, $marker) > 0 AND instr(worktree_path, $current) <> 1`,
    )
    .pluck()
    .all({ marker, current: sdkRoot + path.sep });
  for (const folder of stored) {
    const [formerHome, ...rest] = folder.split(marker);
    const current = path.join(sdkRoot, rest.join(marker));
    // The home folder may be reached by a link, so that both are the same.
    if (existsSync(current) && resolve(current) !== resolve(folder)) return formerHome;
  }
  return undefined;
}

function resolve(folder: string): string | undefined {
  return existsSync(folder) ? realpathSync(folder) : undefined;
}

/** Replaces every text that names the folder or has a token whose path is encoded. */
function rewriteTexts(
  database: AppDatabase,
  folder: string,
  rewrite: (text: string) => string,
): void {
  const { $client } = database;
  const columns = $client
    .prepare<[], { tableName: string; name: string }>(
      `SELECT tables.name AS tableName, columns.name
       FROM pragma_table_list AS tables, pragma_table_info(tables.name) AS columns
       WHERE tables.schema = 'main' AND tables.type = 'table' AND tables.name NOT LIKE 'sqlite%'
         AND upper(columns.type) = 'TEXT'`,
    )
    .all();
  $client.function('rewrite_text', (text) => rewrite(text as string));
  writeTransaction(() => {
    for (const { tableName, name } of columns) {
      $client
        .prepare(
          `UPDATE OR IGNORE "${tableName}" SET "${name}" = rewrite_text("${name}")
           WHERE instr("${name}", $folder) > 0 OR instr("${name}", $escaped) > 0
             OR instr("${name}", '@[image:') > 0`,
        )
        .run({ folder, escaped: escape(folder) });
    }
  }, database);
}

function escape(folder: string): string {
  return JSON.stringify(folder).slice(1, -1);
}
