/** Why something failed, where it was tried; nothing while all is well. */
export const ErrorLine = ({ text }: { text?: string | null }) =>
  text ? (
    <div role="alert" className="text-bad">
      {text}
    </div>
  ) : null
