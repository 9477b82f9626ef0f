import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';

declare const qv: Registry;

/** The timing sheet of an arterial as the page hands it over. */
export const exported = (page: Page, name: string): Promise<string> =>
  page.evaluate((name) => {
    qv.selectLine(qv.state.lines.find((one) => one.name === name)!.id);
    const handOver = URL.createObjectURL;
    let file = new Blob();
    URL.createObjectURL = (content: Blob) => {
      file = content;
      return handOver(content);
    };
    qv.qvExportTimingXls('plan');
    URL.createObjectURL = handOver;
    return file.text();
  }, name);
