import { BaseSequencer, type TestSpecification } from 'vitest/node';

/**
 * By itself Vitest begins with the longest files, or the largest where it knows no times. All at once they would run
 * out of time, so every other one is from the end of the list.
 */
export class MixedOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const groups = Map.groupBy(await super.sort(files), ({ project }) => project.config.sequence.groupOrder);
    return [...groups.values()].flatMap((group) =>
      group.map((_, index) => group.at(index % 2 === 0 ? index / 2 : -(index + 1) / 2) as TestSpecification),
    );
  }
}
