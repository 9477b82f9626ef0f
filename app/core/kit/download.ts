/**
 * Offers a file to the user. The browser reads the content after the click, so the address outlives it by `keepMs`.
 */
import { after } from './time.ts';

export function offerFile(name: string, content: Blob, keepMs = 1500): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
  after(keepMs, () => URL.revokeObjectURL(link.href));
}

/** A text as part of a file name: characters that a file system refuses become "_". */
export function fileNamePart(text: string): string {
  return text.replace(/[\\/:*?"<>|]/g, '_');
}
