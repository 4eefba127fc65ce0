/** What the page of a job that is done tells, until the user closes it. */
export async function showJobDoneTip(): Promise<void> {
  const { extUi } = await import('@/ext-framework/widgets/ext-ui');
  extUi.showToast({
    type: 'html',
    icon: 'info',
    msg: 'ipad.process.process_burned_tip_sablo_max',
    duration: 0,
    closeable: true,
  });
}
