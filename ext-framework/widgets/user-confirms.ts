import { showDialog } from '@ovd/ui';

/** Asks for a yes. A dialog that goes away by itself is a no. */
export function userConfirms(question: Parameters<typeof showDialog>[0]): Promise<boolean> {
  return showDialog({
    showCancelButton: true,
    buttonDirection: 'horizontal',
    gauss: true,
    ...question,
  }).then(
    () => true,
    () => false,
  );
}
