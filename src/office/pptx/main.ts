import { runCommandLine } from '../common/command-line.ts';
import { commands } from './commands.ts';

await runCommandLine(commands);
