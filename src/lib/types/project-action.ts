/** A value that the page asks for before it runs the script, which gets it as an environment variable. */
export interface ProjectActionVariable {
  name: string;
  label: string;
  required: boolean;
}

export interface ProjectActionInput {
  /** May be empty. */
  name: string;
  script: string;
  variables: ProjectActionVariable[];
  /** `#` and six digits, or null. */
  color: string | null;
}

/** A script that a project keeps for runs with one click. */
export interface ProjectAction extends ProjectActionInput {
  id: string;
  lastRunAt?: number;
  createdAt: number;
  updatedAt: number;
}
