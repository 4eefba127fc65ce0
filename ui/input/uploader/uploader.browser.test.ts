/*
 * Mounts the uploader in a page that owns the list and checks what happens to it when files are
 * picked, refused, replaced or deleted. Picking is simulated by putting files into the hidden
 * input and sending its change event. Reading files takes time, so most results are waited for.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { h, reactive, ref } from 'vue';
import { mountForTest } from '../../mount-for-test';
import Uploader from './Uploader.vue';
import type { UploaderItem } from './uploader-item';

let page: ReturnType<typeof mountForTest>;
// Each test assigns `page` through mount, and this takes it down even if the test failed.
afterEach(() => page.unmount());

const file = (name: string, size = 10, type = 'image/png') => new File(['x'.repeat(size)], name, { type });
const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

/**
 * The handler writes the new list back into the reactive props, as v-model would. The name behind
 * the # gives each address its own text without changing the picture.
 */
function mount(urls: string[], options: Record<string, unknown> = {}) {
  const uploader = ref();
  const props = reactive<Record<string, unknown>>({
    modelValue: urls.map((name) => ({ url: `${PICTURE}#${name}`, name })),
    'onUpdate:modelValue': (items: UploaderItem[]) => {
      props.modelValue = items;
    },
    ...options,
  });
  page = mountForTest({ render: () => h(Uploader, { ...props, ref: uploader }) });
  // A picked item carries its name in `file`, an item from the start in `name`.
  const names = () => (props.modelValue as UploaderItem[]).map((item) => item.file?.name ?? item.name);
  return { props, names, uploader };
}

/**
 * A script can't build a FileList directly, but a DataTransfer provides one that the input
 * accepts.
 */
function pick(...files: File[]) {
  const picked = new DataTransfer();
  for (const one of files) picked.items.add(one);
  const input = page.find<HTMLInputElement>('input')!;
  input.files = picked.files;
  input.dispatchEvent(new Event('change'));
}

// With two of three places taken, only the first picked file fits. The upload tile is then hidden.
test('no more files are taken than there is room for', async () => {
  const { names } = mount(['a', 'b'], { maxCount: 3, multiple: true });
  pick(file('c'), file('d'), file('e'));
  await vi.waitFor(() => expect(names()).toEqual(['a', 'b', 'c']));
  await vi.waitFor(() => expect(page.find('.ovd-uploader__upload')!.style.display).toBe('none'));
});

test('a keyboard can add files where the page chooses them itself', async () => {
  const onClickUpload = vi.fn();
  mount([], { readonly: true, 'aria-label': 'Add photos', onClickUpload });
  const tile = page.find('[role=button][aria-label="Add photos"]')!;
  // The tile has to be focusable itself, since Enter goes to the focused element.
  tile.focus();
  await userEvent.keyboard('{Enter}');
  expect(onClickUpload).toHaveBeenCalledOnce();
});

test('the second of two picked files for the last place is not passed on', async () => {
  const afterRead = vi.fn();
  const { names } = mount([], { maxCount: 1, afterRead });
  pick(file('a'));
  await vi.waitFor(() => expect(names()).toEqual(['a']));
  pick(file('b'));
  // An absent change can't be waited for, so this leaves file b enough time to show up wrongly
  // before the checks.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(names()).toEqual(['a']);
  expect(afterRead).toHaveBeenCalledOnce();
});

test('files that are too large are reported, the others taken', async () => {
  const oversize = vi.fn();
  const { names } = mount([], { maxSize: 20, multiple: true, onOversize: oversize });
  // The large file has 21 bytes and is left out. The file of exactly 20 bytes is still taken.
  pick(file('small'), file('large', 21), file('limit', 20));
  await vi.waitFor(() => expect(names()).toEqual(['small', 'limit']));
  expect(oversize.mock.calls[0]![0]).toMatchObject([{ name: 'large' }]);
});

test('a refused or failed check keeps the list', async () => {
  // The first check refuses, the second fails, and from the third on the mock returns undefined,
  // which lets the file in. Only d is therefore added.
  const beforeRead = vi.fn().mockReturnValueOnce(false).mockRejectedValueOnce(new Error('offline'));
  const { names } = mount(['a'], { beforeRead });
  pick(file('b'));
  pick(file('c'));
  pick(file('d'));
  await vi.waitFor(() => expect(names()).toEqual(['a', 'd']));
});

test('a file that is chosen for an item takes its place', async () => {
  const { names, uploader } = mount(['a', 'b', 'c'], { disabled: false });
  // Keeps the browser from opening its own file chooser when the uploader clicks the input.
  page.find('input')!.addEventListener('click', (event) => event.preventDefault());
  // After this call the next picked file replaces the item at index 1 instead of being added at
  // the end.
  await uploader.value.reuploadFile(1);
  pick(file('new'));
  await vi.waitFor(() => expect(names()).toEqual(['a', 'new', 'c']));
});

test('the full-screen preview deletes the picture that it shows', async () => {
  const { names } = mount(['a', 'b', 'c']);
  page.container.querySelectorAll<HTMLElement>('.ovd-uploader__preview-image')[0]!.click();
  const preview = () => document.querySelector<HTMLElement>('.ovd-preview')!;
  await vi.waitFor(() => expect(preview().textContent).toContain('1 / 3'));
  const press = (key: string) =>
    preview().dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  press('ArrowRight');
  // Each step is waited for, so that the second key starts from picture 2 and not from picture 1
  // again.
  await vi.waitFor(() => expect(preview().textContent).toContain('2 / 3'));
  press('ArrowRight');
  await vi.waitFor(() => expect(preview().textContent).toContain('3 / 3'));
  // The preview was opened from the first tile but now shows the third, so c has to go, not a.
  preview().querySelector<HTMLElement>('.ovd-preview__bottom-actions button')!.click();
  await vi.waitFor(() => expect(names()).toEqual(['a', 'b']));
});

test('a video is asked a thumbnail for until the page has answered', async () => {
  const wanted = vi.fn();
  const { props } = mount([], { onThumbnailNeeded: wanted });
  props.modelValue = [{ url: 'clip.mp4', isVideo: true, needThumbnail: true }];
  await vi.waitFor(() => expect(wanted).toHaveBeenCalledOnce());
  expect(wanted.mock.calls[0]![0]).toMatchObject({ source: 'clip.mp4', index: 0, type: 'remote' });
  // The status is the page's answer. Even "failed" ends the request, although `needThumbnail` is
  // still set.
  props.modelValue = [{ url: 'clip.mp4', isVideo: true, needThumbnail: true, thumbnailStatus: 'failed' }];
  // The updated tile has to be there first. Otherwise the last check could pass before the
  // uploader had seen the new item.
  await vi.waitFor(() => expect(page.find<HTMLImageElement>('.ovd-uploader__preview img')).toBeTruthy());
  expect(wanted).toHaveBeenCalledOnce();
});
