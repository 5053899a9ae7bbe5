import { APP_NAME } from '../../lib/brand.ts';

export function FirstStart() {
  return (
    <>
      <div className="bar head-first"><b>{APP_NAME}</b></div>
      <main className="first">
        <section className="start">
          <h1>Open a folder to&nbsp;start</h1>
          <p>Any folder works. In a git repository you also get branches, pull requests and a separate work tree for each thread.</p>
        </section>
      </main>
    </>
  );
}
