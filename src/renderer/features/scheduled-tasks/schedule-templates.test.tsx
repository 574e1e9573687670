import { screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { ScheduleTemplate } from '#shared/home/content.ts';
import { ScheduleTemplates } from './schedule-templates.tsx';

const schedulePreset = { frequency: 'daily', time: '09:00' } as const;
const texts = { prompt: 'Sum up', scheduleLabel: 'Daily', schedulePreset };
const videoUrl = 'https://videos.example/report';
const templates: ScheduleTemplate[] = [
  { id: 'report', title: 'Report', videoUrl, ...texts },
  { id: 'news', title: 'News', ...texts },
];

function Form() {
  const [chosen, setChosen] = useState<ScheduleTemplate>();
  return <ScheduleTemplates chosenId={chosen?.id} onChoose={setChosen} />;
}

it('shows the video of the chosen template, if it has one', async () => {
  const opened: string[] = [];
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal('desktopApi', { openExternal: async (url: string) => void opened.push(url) });
  const tracked: unknown[] = [];
  const { user } = await renderScreen(<Form />, {
    'homeContent.listScheduleTemplates': () => templates,
    'app.trackPageEvent': (event: unknown) => void tracked.push(event),
  });
  const findVideo = () => screen.queryByRole('button', { name: 'Watch an example' });
  await user.click(await screen.findByRole('button', { name: 'News' }));
  expect(findVideo()).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Report' }));
  await user.click(findVideo()!);
  expect(opened).toEqual([videoUrl]);
  await waitFor(() =>
    expect(tracked).toEqual([
      { event_type: 'cron_prompt_templates_shown' },
      { event_type: 'cron_prompt_template_preview_open', template_id: 'report' },
    ]),
  );
});
