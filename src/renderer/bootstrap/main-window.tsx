import './page-globals.ts';
import { SignInGate } from '#renderer/features/auth/sign-in-gate.tsx';
import { registerDefaultContributions } from '#renderer/features/default-contributions.ts';
import { Workbench } from '#renderer/features/frame/workbench.tsx';
import { startPage } from './start-page.tsx';

registerDefaultContributions();
void startPage(
  <SignInGate>
    <Workbench />
  </SignInGate>,
);
