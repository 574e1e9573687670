// Runs one prompt of a task, and says when the agent asks something. The test kills this process at some moment.
import { startTestBackend } from '../../test-backend.ts';

const [, , folder = '', agentFolder = '', promptId = '', text = ''] = process.argv;
const { sessions, signIn } = await startTestBackend({ folder, agentFolder });
signIn();
const prompt = [{ type: 'text' as const, text }];
const { session_id: id } = sessions.create('local', 'task', { prompt });
const session = sessions.require('local', id);
if (promptId !== 'task') sessions.prompt('local', id, promptId, prompt);
const timer = setInterval(() => {
  if (session.status === 'running') return;
  clearInterval(timer);
  console.log(session.status);
}, 20);
