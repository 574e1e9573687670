import { contributionRegistry, type SlotProps } from '../workbench/contributions.ts';
import { MainHeader } from '../workbench/main-header.tsx';

/** Renders the contributed header of a task, or only its name in a window that has none. */
export function TaskHeader(props: SlotProps['task-header']) {
  const [contributed] = contributionRegistry.slot('task-header');
  if (contributed) return <contributed.component {...props} />;
  return <MainHeader title={props.chat.name}>{props.children}</MainHeader>;
}
