import { getDatabase } from './database.ts';

/** Has SQLite overwrite what `work` deletes. It would stay readable in the file's free pages. */
export function overwriting<Result>(work: () => Result): Result {
  const { $client } = getDatabase();
  $client.pragma('secure_delete = ON');
  try {
    return work();
  } finally {
    $client.pragma('secure_delete = FAST');
  }
}

/** Moves the log's changes into the file and empties the log, unless another connection is reading from it. */
export function writeBackLog(): void {
  const { $client } = getDatabase();
  const timeout = $client.pragma('busy_timeout', { simple: true }) as number;
  $client.pragma('busy_timeout = 0');
  try {
    $client.pragma('wal_checkpoint(TRUNCATE)');
  } finally {
    $client.pragma(`busy_timeout = ${timeout}`);
  }
}
