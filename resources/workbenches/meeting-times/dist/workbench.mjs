const stepMinutes = 30;
const minute = 60_000;
const maxDays = 31;

const person = {
  type: 'object',
  properties: {
    name: { type: 'string' },
    timeZone: { type: 'string', description: 'An IANA name, such as "Europe/Berlin"' },
    from: { type: 'string', description: 'When they begin to work, such as "09:00"' },
    to: { type: 'string', description: 'When they stop, such as "17:00"' },
  },
  required: ['name', 'timeZone'],
};

export const workbench = {
  async ensureRuntime(host) {
    const readPeople = async () => (await host.data.read('people')) ?? [];
    const savePeople = (people) => {
      const checked = people.map(checkPerson);
      return host.data.update('people', (known = []) => merge(known, checked));
    };

    host.registerTool({
      name: 'save_people',
      title: 'Save people',
      description: 'Adds people to the list, or changes those with the same name.',
      inputSchema: {
        type: 'object',
        properties: { people: { type: 'array', items: person, minItems: 1 } },
        required: ['people'],
      },
      run: async ({ people }) => ({ people: await savePeople(people) }),
    });

    host.registerTool({
      name: 'find_meeting_times',
      title: 'Find meeting times',
      description:
        'Returns the best times for a meeting of people on the list, in the local time of each. "outside" names those who would have to meet outside their working hours.',
      inputSchema: {
        type: 'object',
        properties: {
          names: {
            type: 'array',
            items: { type: 'string' },
            description: 'Who takes part. Without it, everybody on the list.',
          },
          firstDay: { type: 'string', description: 'Such as "2027-03-01"' },
          days: { type: 'integer', minimum: 1, maximum: maxDays },
          minutes: { type: 'integer', minimum: 5, maximum: 480 },
        },
        required: ['firstDay'],
      },
      annotations: { readOnlyHint: true },
      run: async (request) => findTimes(await readPeople(), request),
    });

    host.registerAppMessageHandler(async ({ type, data }) => {
      if (type === 'save') await savePeople([data]);
      if (type === 'remove') {
        await host.data.update('people', (known = []) =>
          known.filter(({ name }) => name !== data.name),
        );
      }
      const people = await readPeople();
      return { people, ...(type === 'find' && findTimes(people, data)) };
    });
  },
};

function checkPerson({ name, timeZone, from = '09:00', to = '17:00' }) {
  const checked = { name: String(name ?? '').trim(), timeZone, from, to };
  if (!checked.name) throw new Error('A person needs a name');
  try {
    new Intl.DateTimeFormat('en', { timeZone });
  } catch {
    throw new Error(`Unknown time zone: ${timeZone}. Use a name such as "Europe/Berlin".`);
  }
  if (toMinutes(from) >= toMinutes(to))
    throw new Error(`${checked.name} must stop work after beginning`);
  return checked;
}

function merge(known, added) {
  const people = new Map([...known, ...added].map((one) => [one.name.toLowerCase(), one]));
  return [...people.values()];
}

function toMinutes(time) {
  const [, hours, minutes] = /^(\d{1,2}):(\d{2})$/.exec(time) ?? [];
  const total = Number(hours) * 60 + Number(minutes);
  if (Number(minutes) < 60 && total <= 24 * 60) return total;
  throw new Error(`"${time}" is not a time. Write it as "09:00".`);
}

function findTimes(people, { names, firstDay, days = 5, minutes = 60 }) {
  const wanted = names?.map((name) => name.toLowerCase());
  const missing = names?.filter(
    (name) => !people.some((one) => one.name.toLowerCase() === name.toLowerCase()),
  );
  if (missing?.length) throw new Error(`Not on the list: ${missing.join(', ')}. Save them first.`);
  const present = people.filter(({ name }) => !wanted || wanted.includes(name.toLowerCase()));
  if (present.length === 0) throw new Error('The list is empty. Save people first.');
  const start = Date.parse(`${firstDay}T00:00:00Z`);
  if (Number.isNaN(start)) throw new Error(`"${firstDay}" is not a day. Write it as "2027-03-01".`);
  const clocks = present.map((one) => ({ ...one, read: createClock(one.timeZone) }));
  const times = [];
  const end = start + Math.min(days, maxDays) * 24 * 60 * minute;
  for (let at = start; at < end; at += stepMinutes * minute) {
    const found = judge(clocks, at, minutes);
    if (found) times.push(found);
  }
  times.sort((a, b) => a.cost - b.cost || a.at - b.at);
  return {
    times: times.slice(0, 5).map(({ at, local, outside }) => ({
      start: new Date(at).toISOString(),
      local,
      outside,
    })),
  };
}

/** Returns what a time costs: the minutes outside working hours, of everybody. Weekends and nights are out of the question. */
function judge(clocks, at, minutes) {
  let cost = 0;
  const outside = [];
  const local = {};
  for (const { name, from, to, read } of clocks) {
    const { weekday, day, clock } = read(at);
    const begins = toMinutes(clock);
    const ends = begins + minutes;
    if (weekday === 'Sat' || weekday === 'Sun' || begins < 6 * 60 || ends > 23 * 60)
      return undefined;
    const extra = Math.max(0, toMinutes(from) - begins) + Math.max(0, ends - toMinutes(to));
    if (extra > 0) outside.push(name);
    cost += extra;
    local[name] = `${weekday} ${day} ${clock}`;
  }
  return { at, cost, outside, local };
}

function createClock(timeZone) {
  const format = new Intl.DateTimeFormat('en-GB', {
    timeZone,
    weekday: 'short',
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });
  return (at) => {
    const parts = Object.fromEntries(
      format.formatToParts(at).map(({ type, value }) => [type, value]),
    );
    return {
      weekday: parts.weekday,
      day: `${parts.year}-${parts.month}-${parts.day}`,
      clock: `${parts.hour}:${parts.minute}`,
    };
  };
}
