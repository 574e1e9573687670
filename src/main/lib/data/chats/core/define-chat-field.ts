import { type Column, eq, type SQL, sql } from 'drizzle-orm';
import type * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';
import { getDatabase, writeTransaction } from '../../db/database.ts';
import { runMetadataWrite } from '../../db/metadata-write.ts';
import { chats, subChats } from '../schema.ts';

// The `ext` column of chats and conversations holds a JSON object, in which each area keeps fields of its own.

const tables = { chats, subChats };

type Owner = keyof typeof tables;

interface FieldDefinition<Value> {
  /** The name under which the value is stored. Changing it loses what users have saved. */
  readonly name: string;
  /** Validates the stored JSON. A value that fails reads as undefined. */
  readonly schema: z.ZodType<Value>;
  /** Whether the sidebar and device sync learn of changes. Use false only for what neither shows. */
  readonly sync: boolean;
}

/** Declares a field of chats, next to the code that owns it. */
export function defineChatField<Value>(
  definition: FieldDefinition<Value>,
): ExtField<Value, 'chats'> {
  return new ExtField('chats', definition);
}

/** Declares a field of conversations, next to the code that owns it. */
export function defineSubChatField<Value>(
  definition: FieldDefinition<Value>,
): ExtField<Value, 'subChats'> {
  return new ExtField('subChats', definition);
}

class ExtField<Value, Table extends Owner> {
  readonly table: Table;
  readonly definition: FieldDefinition<Value>;

  constructor(table: Table, definition: FieldDefinition<Value>) {
    this.table = table;
    this.definition = definition;
  }

  /** Returns the value in a row of the table, or undefined if it is unset or invalid. */
  read(row: { ext?: string | null } | null | undefined): Value | undefined {
    return new ExtFields<Table>(row?.ext).get(this);
  }

  /** Stores the value. Undefined removes it. */
  write(id: string, value: Value | undefined): void {
    updateFields<Table>(this.table, id, (fields) => fields.set(this, value));
  }

  /** Returns an SQL expression for the value, which is NULL if it is unset or `ext` is not valid JSON. */
  sql(column: Column = tables[this.table].ext): SQL {
    return sql`iif(json_valid(${column}), ${column} ->> ${this.#path()}, NULL)`;
  }

  /** Returns an SQL expression for one member of the value. */
  memberSql(member: keyof Value & string): SQL {
    const { ext } = tables[this.table];
    return sql`iif(json_valid(${ext}), ${ext} ->> ${this.#path(`.${member}`)}, NULL)`;
  }

  /** Selects the rows in which the value is unset, false, 0 or empty. */
  isUnset(): SQL {
    return sql`coalesce(${this.sql()}, 0) IN (0, '')`;
  }

  #path(member = ''): SQL {
    return sql.raw(`'$.${this.definition.name}${member}'`);
  }
}

type FieldGroup<Table extends Owner> = Readonly<Record<string, ExtField<unknown, Table>>>;

/** The values of a group of fields. */
export type FieldValues<Group> = {
  -readonly [Key in keyof Group]?: Group[Key] extends ExtField<infer Value, Owner> ? Value : never;
};

/** The fields of one row. `JSON.stringify` gives the text of its `ext` column. */
class ExtFields<Table extends Owner> {
  readonly #values: Record<string, unknown>;
  /** Whether device sync must learn of the changes. */
  changesSync = false;

  constructor(ext?: string | null) {
    const parsed = ext ? parseJson(ext) : {};
    // Unreadable text is preserved, because the fields may be written back.
    this.#values = isRecord(parsed) ? parsed : { unreadableExt: ext };
  }

  get<Value>({ definition }: ExtField<Value, Table>): Value | undefined {
    const value = this.#values[definition.name] ?? undefined;
    return value === undefined ? undefined : definition.schema.safeParse(value).data;
  }

  /** Returns whether the field is stored, even with an invalid value. */
  has({ definition }: ExtField<unknown, Table>): boolean {
    return Object.hasOwn(this.#values, definition.name);
  }

  /** Sets the value. Undefined removes it. */
  set<Value>({ definition }: ExtField<Value, Table>, value: Value | undefined): this {
    if (value === undefined) delete this.#values[definition.name];
    else this.#values[definition.name] = value;
    this.changesSync ||= definition.sync;
    return this;
  }

  getAll<Group extends FieldGroup<Table>>(group: Group): FieldValues<Group> {
    const values = Object.entries(group).map(([key, field]) => [key, this.get(field)]);
    return Object.fromEntries(values) as FieldValues<Group>;
  }

  /** Sets the whole group. Fields without a value are removed, but what only another version can read is kept. */
  setAll<Group extends FieldGroup<Table>>(group: Group, values: FieldValues<Group>): this {
    for (const [key, field] of Object.entries(group)) {
      const value = values[key];
      if (value !== undefined || this.get(field) !== undefined) this.set(field, value);
    }
    return this;
  }

  toJSON(): Record<string, unknown> {
    return this.#values;
  }
}

export class ChatFields extends ExtFields<'chats'> {}
export class SubChatFields extends ExtFields<'subChats'> {}

/** Changes several fields of a chat in one transaction. Does nothing if the chat does not exist. */
export function updateChatFields(chatId: string, change: (fields: ChatFields) => void): void {
  updateFields('chats', chatId, change);
}

export function updateSubChatFields(
  subChatId: string,
  change: (fields: SubChatFields) => void,
): void {
  updateFields('subChats', subChatId, change);
}

function updateFields<Table extends Owner>(
  name: Table,
  id: string,
  change: (fields: ExtFields<Table>) => void,
): void {
  writeTransaction(() => {
    const table: typeof chats | typeof subChats = tables[name];
    const byId = eq(table.id, id);
    const row = getDatabase().select({ ext: table.ext }).from(table).where(byId).get();
    if (!row) return;
    const fields = new ExtFields<Table>(row.ext);
    change(fields);
    const text = JSON.stringify(fields);
    const ext = text === '{}' ? null : text;
    if (ext === row.ext) return;
    const statement = getDatabase().update(table).set({ ext }).where(byId);
    if (fields.changesSync) runMetadataWrite(getDatabase(), name, statement);
    else statement.run();
  });
}
