/** The reminders that the agent drafts, by the ids of their items. */
const readDrafts = async () => (await nuvikwork.data.read('drafts')) ?? {};

async function changeDraft(id, change) {
  const drafts = await nuvikwork.data.update('drafts', (known = {}) => ({
    ...known,
    [id]: change(known[id]),
  }));
  return drafts[id];
}

const writing = new Set();

/** Has the agent draft a reminder. Asking again while it writes changes nothing. */
export async function draftReminder({ id, title, request }) {
  const { tone } = await nuvikwork.settings.read();
  const input = tone ? `${request}\n\nThis is how I write: ${tone}` : request;
  const draft = await changeDraft(id, (known) =>
    known?.status === 'writing'
      ? known
      : { title, ...known, input, requestId: crypto.randomUUID(), status: 'writing', text: '' },
  );
  void follow(id, draft);
}

/** Returns the drafts, and goes on with those that were cut when the application ended. */
export async function loadDrafts() {
  const drafts = await readDrafts();
  for (const [id, draft] of Object.entries(drafts)) {
    if (draft.status === 'writing') void follow(id, draft);
  }
  return drafts;
}

export async function stopDraft({ id }) {
  const { responseId } = (await readDrafts())[id] ?? {};
  if (responseId) await nuvikwork.agent.cancel(responseId);
}

/** Asks the agent and notes what it writes. The ids of the requests keep it from being asked twice. */
async function follow(id, { title, requestId, input }) {
  if (writing.has(requestId)) return;
  writing.add(requestId);
  let status = 'failed';
  let text = '';
  try {
    const { agent } = nuvikwork;
    const { id: sessionId } = await agent.createSession({ clientRequestId: id, title });
    const response = await agent.ask({ sessionId, clientRequestId: requestId, input });
    await changeDraft(id, (known) => ({ ...known, sessionId, responseId: response.id }));
    for await (const { type, payload } of agent.events(response.id)) {
      if (type === 'response.output_text.done') text = payload.text;
      if (type === 'response.completed') status = 'done';
      if (type === 'response.cancelled') status = 'stopped';
    }
  } catch (error) {
    nuvikwork.log.error('Failed to draft a reminder', { reason: String(error) });
  } finally {
    writing.delete(requestId);
  }
  await changeDraft(id, (known) => ({ ...known, status, text }));
}
