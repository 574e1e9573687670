import { readFileSync } from 'node:fs';
import { Person } from '../e2e/person.ts';

/** Runs `work` with a user who has signed in to the built application and finished a first task. */
export async function withPerson(
  work: (person: Person) => Promise<void>,
  /** Further environment variables of the application. */
  variables: NodeJS.ProcessEnv = {},
): Promise<void> {
  const person = new Person();
  const { device } = person;
  device.savesProcessorTime = false;
  device.variables = variables;
  try {
    await device.startServices();
    await device.startApplication();
    await device.signIn();
    await person.startTask('Hello');
    await person.sees('I am the practice model');
    await finishAnswer(person);
    await work(person);
  } finally {
    await device.dispose();
  }
}

export async function finishAnswer(person: Person): Promise<void> {
  await person.button('Stop').waitFor({ state: 'hidden', timeout: 120_000 });
}

/** Returns the resident memory of the process, in megabytes. */
export function memoryOf(pid: number | undefined): number {
  const [, kilobytes] = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? [];
  return Number(kilobytes) / 1000;
}

/** Returns the CPU time that the process has used, in milliseconds. */
export function workOf(pid: number | undefined): number {
  // The program name may contain spaces and brackets, so skip to the last closing bracket.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').replace(/.*\) /s, '').split(' ');
  return (Number(fields[11]) + Number(fields[12])) * 10;
}
