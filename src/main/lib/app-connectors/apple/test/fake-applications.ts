type Fields = Record<string, unknown>;

/** Returns what a script sees of an object: each property is read with a call and set by assignment. */
function toScriptObject(fields: Fields): object {
  return new Proxy(fields, {
    get: (target, name: string) => (name in target ? () => target[name] : undefined),
    set(target, name: string, value) {
      target[name] = value;
      return true;
    },
  });
}

function matches(item: Fields, { _and: filters, ...fields }: Fields): boolean {
  return (
    Object.entries(fields).every(([key, value]) => item[key] === value) &&
    ((filters ?? []) as Fields[]).every((filter) => matches(item, filter))
  );
}

/** Mimics a list of Apple events: a call reads it, `whose` filters it. */
function collection<Item extends Fields>(
  read: () => Item[],
  toObject: (item: Item) => object = toScriptObject,
): object {
  return Object.assign(() => read().map(toObject), {
    whose: (filter: Fields) =>
      collection(() => read().filter((item) => matches(item, filter)), toObject),
    push: (item: Item) => read().push(item),
  });
}

/** Creates the Reminders application with lists of reminders. The first list is the default one. */
export function createReminders(content: Record<string, string[]>) {
  const lists = Object.fromEntries(
    Object.entries(content).map(([list, names]) => [
      list,
      names.map((name): Fields => ({ name, completed: false })),
    ]),
  );
  const toList = ({ name }: { name: string }) => ({
    name: () => name,
    id: () => name,
    reminders: collection(() => lists[name]!),
  });
  const app = {
    lists: collection(() => Object.keys(lists).map((name) => ({ name })), toList),
    defaultList: () => toList({ name: Object.keys(lists)[0]! }),
    Reminder: (properties: Fields) => ({ completed: false, ...properties }),
    delete(item: { name: () => string; completed: () => boolean }) {
      for (const reminders of Object.values(lists)) {
        const index = reminders.findIndex(
          ({ name, completed }) => name === item.name() && completed === item.completed(),
        );
        if (index >= 0) reminders.splice(index, 1);
      }
    },
  };
  return { app, lists };
}

/** Creates the Notes application with folders, each an id and a name. The first folder is the default one. */
export function createNotes(...ids: [id: string, name: string][]) {
  const folders: Record<string, string[]> = Object.fromEntries(ids.map(([id]) => [id, []]));
  const toFolder = ({ id }: { id: string }) => ({
    notes: { push: ({ body }: { body: string }) => folders[id]!.push(body) },
  });
  const app = {
    folders: collection(() => ids.map(([id, name]) => ({ id, name })), toFolder),
    defaultAccount: () => ({ defaultFolder: () => toFolder({ id: ids[0]![0] }) }),
    Note: (properties: Fields) => properties,
  };
  return { app, folders };
}
