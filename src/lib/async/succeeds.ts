/** Whether the work ends well; why it does not is nobody's concern. */
export async function succeeds(work: PromiseLike<unknown>): Promise<boolean> {
  try {
    await work;
    return true;
  } catch {
    return false;
  }
}
